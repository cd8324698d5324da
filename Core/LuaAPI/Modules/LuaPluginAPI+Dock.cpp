#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/UI/MainAppService.h"
#include "Platform/Base/Values/TruncatedNumber.h"

#include <atomic>

namespace {

std::optional<QString> badgeText(const Value& value)
{
    if (value.text())
        return value.text();
    if (const auto whole = value.wholeNumber())
        return QString::number(*whole);
    const auto number = value.number();
    const bool isTooLarge = number && std::isfinite(*number) && !truncatedNumber(value);
    return number && !isTooLarge ? std::optional(textForm(value)) : std::nullopt;
}

/// The plugin whose badge is there.
std::atomic<qint64> badgeOwner = 0;

LuaResult setBadge(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto text = badgeText(arguments.value(0));
    if (!text)
        return LuaResult::failure("Missing text argument (string or number)");
    badgeOwner = api.number();
    MainAppService::shared().setDockBadge(*text);
    return true;
}

LuaResult getBadge(LuaPluginAPI&, const LuaArguments&)
{
    return MainAppService::shared().getDockBadge().value_or(QString());
}

LuaResult removeBadge(LuaPluginAPI&, const LuaArguments&)
{
    MainAppService::shared().setDockBadge({});
    return true;
}

/// Else it would count unread mail when the plugin has long gone.
void setup(LuaPluginAPI& api)
{
    api.addCleanupHandler([plugin = api.number()] {
        if (badgeOwner == plugin)
            MainAppService::shared().setDockBadge({});
    });
}

LuaResult bounce(LuaPluginAPI&, const LuaArguments& arguments)
{
    return MainAppService::shared().bounceDock(arguments.text(0).value_or("informational"));
}

LuaResult cancelBounce(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto request = truncatedNumber(arguments.value(0));
    if (!request)
        return LuaResult::failure("Missing requestId argument (number)");
    MainAppService::shared().cancelDockBounce(*request);
    return true;
}

}

const LuaAPIModule& dockModule()
{
    static const LuaAPIModule module {
        .path = "app.dock",
        .permission = "dock",
        .functions = {
            { .name = "setBadge", .handler = setBadge, .failureValue = false },
            { .name = "getBadge", .handler = getBadge },
            { .name = "removeBadge", .handler = removeBadge },
            { .name = "bounce", .handler = bounce },
            { .name = "cancelBounce", .handler = cancelBounce, .failureValue = false },
        },
        .setup = setup,
    };
    return module;
}
