#include "Core/LuaAPI/HeldKeys.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/UI/InputSimulation.h"

namespace {

LuaResult type(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto text = arguments.shownText(0);
    if (!text)
        return LuaResult::failure("Missing text argument");
    InputSimulation::type(*text, [&] { return !api.engine().stopsWork(); });
    return true;
}

LuaResult pressKey(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [key] = arguments.all<QString>("Missing key argument");
    InputSimulation::pressKey(key, heldKeys(arguments.value(1)));
    return true;
}

LuaResult hotkey(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [modifiers, key]
        = arguments.all<QStringList, QString>("Missing modifiers or key argument");
    InputSimulation::pressKey(key, modifiers);
    return true;
}

}

const LuaAPIModule& keyboardModule()
{
    static const LuaAPIModule module {
        .path = "app.keyboard",
        .permission = "keyboard",
        .systemCapability = SystemCapability::Accessibility,
        .functions = {
            { .name = "type", .handler = type, .failureValue = false },
            { .name = "pressKey", .handler = pressKey, .failureValue = false },
            { .name = "hotkey", .handler = hotkey, .failureValue = false },
        },
    };
    return module;
}
