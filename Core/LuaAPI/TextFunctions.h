#pragma once

#include "Core/LuaAPI/LuaAPIModule.h"

/// A function of one text; the failure tells that it is missing.
template <class Work> LuaHandler ofText(const QString& failure, Work work)
{
    return [=](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto text = arguments.text(0);
        return text ? LuaResult(work(*text)) : LuaResult::failure(failure);
    };
}

/// The same of two texts.
template <class Work> LuaHandler ofTwoTexts(const QString& failure, Work work)
{
    return [=](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto first = arguments.text(0);
        const auto second = arguments.text(1);
        return first && second ? LuaResult(work(*first, *second)) : LuaResult::failure(failure);
    };
}
