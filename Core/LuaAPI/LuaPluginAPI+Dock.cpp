#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/UI/MainAppService.h"
#include "Platform/Base/Values/RealText.h"

#include <cmath>

namespace {

/// Without its fraction; nothing for a number that no integer holds.
std::optional<qint64> truncated(double number)
{
    constexpr double limit = 9223372036854775808.0;
    return number >= -limit && number < limit ? std::optional(qint64(number)) : std::nullopt;
}

std::optional<QString> badgeText(const Value& value)
{
    if (value.text())
        return value.text();
    if (const auto integer = value.integer())
        return QString::number(*integer);
    const auto number = value.number();
    if (!number)
        return std::nullopt;
    if (!std::isfinite(*number) || *number != std::trunc(*number))
        return realText(*number);
    const auto whole = truncated(*number);
    return whole ? std::optional(QString::number(*whole)) : std::nullopt;
}

LuaResult setBadge(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto text = badgeText(arguments.value(0));
    if (!text)
        return LuaResult::failure("Missing text argument (string or number)");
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

LuaResult bounce(LuaPluginAPI&, const LuaArguments& arguments)
{
    return MainAppService::shared().bounceDock(arguments.text(0).value_or("informational"));
}

LuaResult cancelBounce(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto number = arguments.number(0);
    const auto request = number ? truncated(*number) : std::nullopt;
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
    };
    return module;
}
