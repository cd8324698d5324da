#include "Core/LuaAPI/EventWatchers.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Devices/Backlight.h"
#include "Platform/Desktop/Devices/Displays.h"
#include "Platform/Desktop/Dialogs/ColorSampler.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/DesktopColorScheme.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/XDisplay.h"
#include "Platform/Images/PictureEncoder.h"

#include <limits>
#include <QFileInfo>

namespace {

const auto darkModeChanged = QStringLiteral("darkModeChanged");
const auto displayChanged = QStringLiteral("displayChanged");

EventWatchers& watchers()
{
    static auto* registry = new EventWatchers({
        .type = "ScreenWatcher",
        .idKey = "__screen_watcher_id",
        .idPrefix = "scw_",
        .stopFunction = "__screen_watcher_stop",
        .limit = 10,
        .limitMessage = "Maximum screen watcher limit reached (10)",
        .logTag = "[LuaPluginAPI+Screen]",
        .started = {},
    });
    return *registry;
}

Value describe(const Displays::Description& display)
{
    return Value::dictionary({
        { "id", display.id },
        { "name", display.name },
        { "width", display.size.width() },
        { "height", display.size.height() },
    });
}

LuaResult list(LuaPluginAPI&, const LuaArguments&)
{
    const auto main = Displays::shared().main();
    Value::List displays;
    for (const auto& display : Displays::shared().all()) {
        auto table = describe(display);
        table.insert("scaleFactor", display.scale);
        table.insert("isMain", main && main->id == display.id);
        table.insert("isBuiltIn", display.isBuiltIn);
        displays.append(table);
    }
    return displays;
}

LuaResult mainScreen(LuaPluginAPI&, const LuaArguments&)
{
    const auto display = Displays::shared().main();
    if (!display)
        return nullptr;
    auto table = describe(*display);
    table.insert("scaleFactor", display->scale);
    return table;
}

LuaResult isDarkMode(LuaPluginAPI&, const LuaArguments&)
{
    return DesktopColorScheme::stored() == ColorScheme::Dark;
}

LuaResult setDarkMode(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto isDark = arguments.value(0).boolean();
    if (!isDark)
        return LuaResult::failure("Missing boolean argument");
    try {
        DesktopColorScheme::store(*isDark ? ColorScheme::Dark : ColorScheme::Light);
        return true;
    } catch (const AppError& error) {
        const auto text = error.text();
        return LuaResult::failure(text.isEmpty() ? "AppleScript execution failed" : text);
    }
}

LuaResult brightness(LuaPluginAPI&, const LuaArguments&) { return Backlight().brightness(); }

LuaResult setBrightness(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [level] = arguments.all<double>("Missing brightness value (0.0-1.0)");
    // What isn't a number counts as 1.
    const auto brightness = level < 1 ? std::max(level, 0.0) : 1.0;
    if (!Backlight().setBrightness(brightness))
        return LuaResult::failure("Failed to set brightness");
    return true;
}

/// The name whose hue is nearest to the colour.
QString accentName(const QColor& color)
{
    constexpr auto lowestSaturation = 0.3;
    if (color.hsvSaturationF() < lowestSaturation)
        return "graphite";
    struct Name {
        const char* name;
        int hue;
    };
    constexpr std::array names { Name { "red", 358 }, Name { "orange", 25 }, Name { "yellow", 45 },
        Name { "green", 106 }, Name { "blue", 211 }, Name { "purple", 290 }, Name { "pink", 332 } };
    const auto distance = [&](const Name& name) {
        const auto difference = std::abs(name.hue - color.hsvHue());
        return std::min(difference, 360 - difference);
    };
    return std::ranges::min_element(names, {}, distance)->name;
}

LuaResult accentColor(LuaPluginAPI&, const LuaArguments&)
{
    const auto color = DesktopColorScheme::accentColor();
    return color ? accentName(*color) : "blue";
}

LuaResult capture(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing save path argument");
    const auto displayId = arguments.options(1).integer("displayId");
    const bool isPossible
        = !displayId || (*displayId >= 0 && *displayId <= std::numeric_limits<quint32>::max());
    const auto picture = isPossible ? Displays::shared().picture(displayId) : QImage();
    if (picture.isNull())
        return LuaResult::failure("Failed to capture screen");
    const auto bytes = PictureEncoder::encode(picture, QFileInfo(path).suffix());
    if (bytes.isEmpty())
        return LuaResult::failure("Failed to encode image");
    try {
        Files::writeContents(path, bytes);
        return true;
    } catch (const AppError& error) {
        return LuaResult::failure("Failed to write file: " + error.text());
    }
}

LuaResult colorPicker(LuaPluginAPI& api, const LuaArguments&)
{
    // Otherwise it would seem that the user has cancelled.
    if (!XDisplay::hasAllWindows())
        return LuaResult::failure("Failed to capture screen");
    constexpr auto timeLimit = std::chrono::seconds(60);
    const Answer<std::optional<QColor>> answer;
    // Whoever presses the plugin's shortcut again would have to pick a second time.
    const auto question = api.dialogs()->askWithoutDialog();
    DesktopWindows::awaitScreenBehindClosed();
    const auto sampler = MainQueue::sync([&] {
        return ColorSampler::shared().show(
            [answer](const std::optional<QColor>& color) { answer.give(color); });
    });
    const auto choice = LuaPluginAPI::operationWait(answer, timeLimit, "screen.colorPicker");
    sampler.dispose();
    if (!choice)
        return LuaResult::failure("Color picker timed out");
    const auto& color = *choice;
    if (!color)
        return nullptr;
    return Value::dictionary({
        { "hex", color->name().toUpper() },
        { "r", color->red() },
        { "g", color->green() },
        { "b", color->blue() },
        { "a", double(color->alphaF()) },
    });
}

Disposable observeDarkMode(const HandleAddress& address)
{
    // The present state comes first and is no change.
    return Appearance::shared().schemes().distinct().skip(1).subscribe([address](
                                                                           ColorScheme scheme) {
        watchers().deliver(address,
            { Value::dictionary(
                { { "type", darkModeChanged }, { "isDarkMode", scheme == ColorScheme::Dark } }) });
    });
}

Disposable observeDisplays(const HandleAddress& address)
{
    return Displays::shared().changes().subscribe(
        [address](const QList<Displays::Description>& displays) {
            Value::List tables;
            for (const auto& display : displays)
                tables.append(describe(display));
            watchers().deliver(address,
                { Value::dictionary({ { "type", displayChanged }, { "displays", tables } }) });
        });
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [event]
        = arguments.all<QString>("Missing event argument (darkModeChanged, displayChanged)");
    if (event != darkModeChanged && event != displayChanged) {
        return LuaResult::failure(
            "Invalid event: " + event + ". Must be darkModeChanged or displayChanged");
    }
    const auto callback = watcherCallback(arguments);
    return watchers().start(api, callback, event, [&](const HandleAddress& address) {
        Log::debug("[LuaPluginAPI+Screen] Started watcher ", address.id, " for event: ", event);
        return event == darkModeChanged ? observeDarkMode(address) : observeDisplays(address);
    });
}

}

const LuaAPIModule& screenModule()
{
    static const LuaAPIModule module {
        .path = "app.screen",
        .permission = "screen",
        .systemCapability = SystemCapability::ScreenRecording,
        .functions = {
            { .name = "list", .handler = list },
            { .name = "mainScreen", .handler = mainScreen },
            { .name = "isDarkMode", .handler = isDarkMode },
            { .name = "setDarkMode", .handler = setDarkMode, .failureValue = false },
            { .name = "brightness", .handler = brightness },
            { .name = "setBrightness", .handler = setBrightness, .failureValue = false },
            { .name = "accentColor", .handler = accentColor },
            { .name = "capture", .handler = capture, .failureValue = false },
            { .name = "colorPicker", .handler = colorPicker },
            { .name = "watch", .since = "1.1.0", .handler = watch },
            watchers().stopAllWatchers(),
            watchers().listWatchers(),
        },
        .setup = [](LuaPluginAPI& api) { watchers().install(api); },
    };
    return module;
}
