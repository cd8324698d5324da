#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/WindowDesignator.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Windows/ScreenPlaces.h"

#include <cmath>

namespace {

using Result = WindowControl::Result;

Value describe(const ApplicationWindow& window)
{
    const auto& facts = window.facts;
    const auto corner = ScreenPlaces::scaled(facts.bounds.topLeft());
    const auto size = QSizeF(facts.bounds.size()) / ScreenPlaces::scaleAt(facts.bounds.topLeft());
    const auto& name = window.application.name;
    return Value::dictionary({
        { "app", name.isEmpty() ? "Unknown" : name },
        { "bundleId", window.application.identifier },
        { "title", facts.title },
        { "x", std::llround(corner.x()) },
        { "y", std::llround(corner.y()) },
        { "width", std::llround(size.width()) },
        { "height", std::llround(size.height()) },
        { "isMinimized", facts.isMinimized },
        { "isFullscreen", facts.isFullScreen },
        { windowIdKey, windowId(window) },
    });
}

/// The window that the first argument names. Throws when there is none.
ApplicationWindow windowIn(const LuaArguments& arguments)
{
    if (arguments.count() == 0)
        throw AppError("LuaPluginAPI", 0, "Missing window argument");
    const auto window = findWindow(arguments.value(0));
    if (!window)
        throw AppError("LuaPluginAPI", 0, "Window not found");
    return *window;
}

/// The numbers behind the window, or nothing unless all are there.
std::optional<std::vector<double>> numbersIn(const LuaArguments& arguments, int count)
{
    std::vector<double> numbers;
    for (int index = 1; index <= count; ++index) {
        const auto number = arguments.number(index);
        if (!number)
            return std::nullopt;
        numbers.push_back(*number);
    }
    return numbers;
}

/// The server keeps 16 bits; what is beyond counts as the edge.
int pixelCount(double number)
{
    constexpr double largest = 32767;
    return int(std::clamp(std::round(number), -largest, largest));
}

std::optional<QPoint> position(double x, double y)
{
    if (!std::isfinite(x) || !std::isfinite(y))
        return std::nullopt;
    const auto pixel = ScreenPlaces::pixel({ x, y });
    return QPoint(pixelCount(pixel.x()), pixelCount(pixel.y()));
}

/// At the scale of the screen that holds this pixel.
std::optional<QSize> size(double width, double height, const QPoint& pixel)
{
    if (!std::isfinite(width) || !std::isfinite(height))
        return std::nullopt;
    const auto scale = ScreenPlaces::scaleAt(pixel);
    QRect desktop;
    for (const auto& screen : ScreenPlaces::all())
        desktop |= screen.pixels;
    // Drawing a far larger window can keep the server busy for minutes.
    return QSize(pixelCount(width * scale), pixelCount(height * scale))
        .boundedTo(desktop.size() * 2)
        .expandedTo(QSize(1, 1));
}

/// The numbers that plugins know from other desktops.
QString numberOf(Result result) { return result == Result::Gone ? "-25202" : "-25205"; }

/// The failure of a window that couldn't be placed, with what its user can do.
LuaResult placeFailure(const QString& words, const ApplicationWindow& window)
{
    if (window.facts.isMinimized)
        return LuaResult::failure(words + ": " + localized("窗口已最小化。请先还原它。"));
    if (window.facts.isFullScreen)
        return LuaResult::failure(words + ": " + localized("窗口处于全屏状态。请先退出全屏。"));
    return LuaResult::failure(words);
}

LuaResult list(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto wanted = arguments.options(0).text("app");
    Value::List tables;
    for (const auto& window : applicationWindows()) {
        const auto& application = window.application;
        if (application.kind != DesktopApplication::Kind::Regular || application.name.isEmpty()
            || (wanted && !containsText(application.name, *wanted)))
            continue;
        auto table = describe(window);
        table.insert("pid", application.process);
        tables.append(table);
    }
    return tables;
}

LuaResult focused(LuaPluginAPI&, const LuaArguments&)
{
    const auto active = DesktopWindows::shared().activeWindow();
    for (const auto& window : applicationWindows()) {
        if (window.window.id == active)
            return describe(window);
    }
    return nullptr;
}

LuaResult move(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto numbers = numbersIn(arguments, 2);
    if (!numbers)
        return LuaResult::failure("Usage: app.window.move(window, x, y)");
    const auto window = windowIn(arguments);
    const auto corner = position((*numbers)[0], (*numbers)[1]);
    if (!corner)
        return LuaResult::failure("Failed to create position value");
    const auto result = WindowControl::shared().place(window.window, corner, {});
    if (result != Result::Done)
        return placeFailure("Failed to move window: " + numberOf(result), window);
    return true;
}

LuaResult resize(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto numbers = numbersIn(arguments, 2);
    if (!numbers)
        return LuaResult::failure("Usage: app.window.resize(window, width, height)");
    const auto window = windowIn(arguments);
    const auto extent = size((*numbers)[0], (*numbers)[1], window.facts.bounds.topLeft());
    if (!extent)
        return LuaResult::failure("Failed to create size value");
    const auto result = WindowControl::shared().place(window.window, {}, extent);
    if (result != Result::Done)
        return placeFailure("Failed to resize window: " + numberOf(result), window);
    return true;
}

/// One of both is enough: a dialog of fixed size can still be moved.
LuaResult place(const ApplicationWindow& window, const std::optional<QPoint>& corner,
    const std::optional<QSize>& extent)
{
    const bool isPlaced = (corner || extent)
        && WindowControl::shared().place(window.window, corner, extent) == Result::Done;
    return isPlaced ? LuaResult(true) : placeFailure("Failed to set window frame", window);
}

LuaResult setFrame(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto numbers = numbersIn(arguments, 4);
    if (!numbers)
        return LuaResult::failure("Usage: app.window.setFrame(window, x, y, width, height)");
    const auto window = windowIn(arguments);
    const auto corner = position((*numbers)[0], (*numbers)[1]);
    const auto place = corner.value_or(window.facts.bounds.topLeft());
    return ::place(window, corner, size((*numbers)[2], (*numbers)[3], place));
}

LuaResult minimize(LuaPluginAPI&, const LuaArguments& arguments)
{
    if (WindowControl::shared().minimize(windowIn(arguments).window) != Result::Done)
        return LuaResult::failure("Failed to minimize window");
    return true;
}

/// The screen with the window in use, else the primary one.
std::optional<QRect> mainScreen()
{
    const auto screens = ScreenPlaces::all();
    const auto active = DesktopWindows::shared().activeWindow();
    const auto windows = DesktopWindows::shared().allWindows();
    for (const auto& window : windows) {
        for (const auto& screen : screens) {
            if (window.id == active && screen.pixels.contains(window.bounds.center()))
                return screen.pixels;
        }
    }
    return screens.isEmpty() ? std::nullopt : std::optional(screens.first().pixels);
}

LuaResult maximize(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto window = windowIn(arguments);
    const auto screen = mainScreen();
    if (!screen)
        return LuaResult::failure("No main screen");
    const auto area = WindowControl::shared().freeArea(*screen);
    return place(window, area.topLeft(), area.size());
}

LuaResult close(LuaPluginAPI&, const LuaArguments& arguments)
{
    switch (WindowControl::shared().close(windowIn(arguments).window)) {
    case Result::Done: return true;
    case Result::Gone: return LuaResult::failure("Failed to close window");
    case Result::NotPossible: return LuaResult::failure("Close button not found");
    }
    Q_UNREACHABLE();
}

LuaResult focus(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto window = windowIn(arguments).window;
    auto& control = WindowControl::shared();
    control.restore(window);
    if (control.raise(window) != Result::Done)
        return LuaResult::failure("Failed to focus window");
    return true;
}

LuaAPIFunc function(const char* name, LuaHandler::Function handler)
{
    return { .name = name, .since = "1.1.0", .handler = handler };
}

/// Its failures begin with false.
LuaAPIFunc action(const char* name, LuaHandler::Function handler)
{
    return { .name = name, .since = "1.1.0", .handler = handler, .failureValue = false };
}

}

const LuaAPIModule& windowModule()
{
    static const LuaAPIModule module {
        .path = "app.window",
        .permission = "window",
        .systemCapability = SystemCapability::Accessibility,
        .functions = {
            function("list", list),
            function("focused", focused),
            action("move", move),
            action("resize", resize),
            action("setFrame", setFrame),
            action("minimize", minimize),
            action("maximize", maximize),
            action("close", close),
            action("focus", focus),
        },
    };
    return module;
}
