#pragma once

#include "Core/LuaAPI/LuaAPIModule.h"
#include "Platform/Base/Values/Utf8.h"

/// What was decoded or deciphered, which a plugin can only have as text.
inline LuaResult decodedText(const QByteArray& bytes)
{
    const auto text = textIfUtf8(bytes);
    return text ? LuaResult(*text) : LuaResult::failure("The result isn't text in UTF-8");
}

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
