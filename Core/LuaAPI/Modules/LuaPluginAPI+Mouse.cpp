#include "Core/LuaAPI/HeldKeys.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/UI/InputSimulation.h"
#include "Platform/Desktop/Windows/PointerPlace.h"
#include "Platform/Desktop/Windows/ScreenPlaces.h"

namespace {

std::optional<QPointF> pointAt(const LuaArguments& arguments, int index)
{
    const auto x = arguments.number(index);
    const auto y = arguments.number(index + 1);
    return x && y ? std::optional(QPointF(*x, *y)) : std::nullopt;
}

/// A plugin that was disabled moves nothing any more.
InputSimulation::GoesOn mayGoOn(LuaPluginAPI& api)
{
    return [&api] { return !api.engine().stopsWork(); };
}

LuaResult click(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto point = pointAt(arguments, 0);
    if (!point)
        return LuaResult::failure("Missing x, y arguments");
    const auto options = arguments.options(2);
    const InputSimulation::Click click {
        .button = options.text("button").value_or("left"),
        .count = options.integer("clicks").value_or(1),
        .modifiers = heldKeys(options.value("modifiers")),
    };
    InputSimulation::click(ScreenPlaces::pixel(*point), click, mayGoOn(api));
    return true;
}

LuaResult move(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto point = pointAt(arguments, 0);
    if (!point)
        return LuaResult::failure("Missing x, y arguments");
    InputSimulation::move(ScreenPlaces::pixel(*point));
    return true;
}

LuaResult drag(LuaPluginAPI& api, const LuaArguments& arguments)
{
    constexpr double usualSeconds = 0.5;
    const auto from = pointAt(arguments, 0);
    const auto to = pointAt(arguments, 2);
    if (!from || !to)
        return LuaResult::failure("Missing fromX, fromY, toX, toY arguments");
    const auto options = arguments.options(4);
    InputSimulation::drag(ScreenPlaces::pixel(*from), ScreenPlaces::pixel(*to),
        options.text("button").value_or("left"), options.number("duration").value_or(usualSeconds),
        mayGoOn(api));
    return true;
}

LuaResult position(LuaPluginAPI&, const LuaArguments&)
{
    const auto point = ScreenPlaces::scaled(pointerPlace());
    return Value::dictionary({ { "x", point.x() }, { "y", point.y() } });
}

LuaResult scroll(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto deltas = pointAt(arguments, 0);
    if (!deltas)
        return LuaResult::failure("Missing dx, dy arguments");
    InputSimulation::scroll(deltas->x(), deltas->y(), mayGoOn(api));
    return true;
}

}

const LuaAPIModule& mouseModule()
{
    static const LuaAPIModule module {
        .path = "app.mouse",
        .permission = "mouse",
        .systemCapability = SystemCapability::Accessibility,
        .functions = {
            { .name = "click", .handler = click, .failureValue = false },
            { .name = "move", .handler = move, .failureValue = false },
            { .name = "drag", .handler = drag, .failureValue = false },
            { .name = "position", .handler = position },
            { .name = "scroll", .handler = scroll, .failureValue = false },
        },
    };
    return module;
}
