#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/WrittenText.h"

namespace {

/// `t(key, values, default)` or `t(key, default)`: a third argument decides alone.
std::optional<QString> defaultText(const LuaArguments& arguments)
{
    return arguments.text(arguments.count() > 2 ? 2 : 1);
}

LuaResult t(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [key] = arguments.all<QString>("Missing key argument");
    const auto list = arguments.list(1).value_or(Value::List());
    if (!api.localization()) {
        Log::debug("[LuaPluginAPI] No localization loaded, returning key or default");
        return defaultText(arguments).value_or(key);
    }
    QStringList values;
    for (const auto& value : list)
        values.append(writtenText(value).value_or(textForm(value)));
    return api.localization()->translate(key, values, defaultText(arguments));
}

LuaResult locale(LuaPluginAPI& api, const LuaArguments&)
{
    return api.localization() ? api.localization()->currentLocale() : QStringLiteral("en");
}

LuaResult has(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [key] = arguments.all<QString>("Missing key argument");
    return api.localization() && api.localization()->hasTranslation(key);
}

LuaResult locales(LuaPluginAPI& api, const LuaArguments&)
{
    return api.localization() ? api.localization()->availableLocales() : QStringList();
}

}

const LuaAPIModule& i18nModule()
{
    static const LuaAPIModule module {
        .path = "app.i18n",
        .functions = {
            { .name = "t", .handler = t },
            { .name = "locale", .handler = locale },
            { .name = "has", .handler = has, .failureValue = false },
            { .name = "locales", .handler = locales },
        },
    };
    return module;
}
