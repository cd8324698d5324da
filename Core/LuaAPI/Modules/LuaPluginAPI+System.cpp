#include "Core/Data/Preferences.h"
#include "Core/LuaAPI/EventWatchers.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/MountedVolumes.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/LoginItem.h"
#include "Platform/Base/Session/SystemInformation.h"
#include "Platform/Base/Session/SystemVersion.h"
#include "Platform/Desktop/Devices/SystemEvents.h"

#include <QFileInfo>

namespace {

EventWatchers& watchers()
{
    static auto* registry = new EventWatchers({
        .type = "SystemWatcher",
        .idKey = "__system_watcher_id",
        .idPrefix = "sw_",
        .stopFunction = "__system_watcher_stop",
        .limit = 20,
        .limitMessage = "Maximum system watcher limit reached (20)",
        .logTag = "[LuaPluginAPI+System]",
        .started = {},
    });
    return *registry;
}

/// A function without arguments that only answers what it reads.
template <class Read> LuaHandler reads(Read read)
{
    return [read](LuaPluginAPI&, const LuaArguments&) -> LuaResult { return read(); };
}

LuaResult env(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [name] = arguments.all<QString>("Missing name argument");
    return ProcessEnvironment::value(name);
}

LuaResult setEnv(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [name, value] = arguments.all<QString, QString>("Missing name or value argument");
    if (!ProcessEnvironment::setValue(name, value))
        return LuaResult::failure("A variable can't be called “" + name + "”");
    return true;
}

Value describe(const SystemInformation::Space& space)
{
    return Value::dictionary({
        { "total", space.total },
        { "available", space.available },
        { "used", space.total - space.available },
    });
}

LuaResult diskSpace(LuaPluginAPI&, const LuaArguments& arguments)
{
    try {
        return describe(SystemInformation::disk(arguments.text(0).value_or("/")));
    } catch (const AppError& error) {
        return LuaResult::failure("Failed to get disk space: " + error.text());
    }
}

LuaResult serialNumber(LuaPluginAPI& api, const LuaArguments&)
{
    if (const auto refusal = api.checkModuleAccess("hardware_id"))
        return *refusal;
    if (!SystemInformation::hasDescription())
        return LuaResult::failure("IOPlatformExpertDevice not found");
    const auto number = SystemInformation::serialNumber();
    return number ? LuaResult(*number) : LuaResult::failure("Failed to read serial number");
}

LuaResult hardwareUUID(LuaPluginAPI& api, const LuaArguments&)
{
    if (const auto refusal = api.checkModuleAccess("hardware_id"))
        return *refusal;
    const auto id = SystemInformation::machineId();
    return id ? LuaResult(*id) : LuaResult::failure("Failed to read hardware UUID");
}

LuaResult diskSerial(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (const auto refusal = api.checkModuleAccess("hardware_id"))
        return *refusal;
    const auto path = arguments.text(0).value_or("/");
    if (!Files::exists(path))
        return LuaResult::failure("Failed to resolve disk for path: " + path);
    const auto device = SystemInformation::diskDevice(path);
    if (!device)
        return LuaResult::failure("No disk description available");
    return SystemInformation::diskId(*device).value_or(*device);
}

LuaResult setLoginItem(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (const auto refusal = api.checkModuleAccess("login_item"))
        return *refusal;
    const auto isEnabled = arguments.value(0).boolean();
    if (!isEnabled) {
        return LuaResult::failure(
            "enable argument required (boolean)", LuaErrorCode::InvalidArgument);
    }
    const auto outcome = LoginItem::setEnabled(*isEnabled);
    if (!outcome) {
        Log::error("[LuaPluginAPI+System] setLoginItem failed: ", outcome.error());
        return LuaResult::failure("Failed to update login item: " + outcome.errorText(),
            LuaErrorCode::OperationFailed, false);
    }
    Preferences::launchAtLogin.setValue(*isEnabled);
    return true;
}

Disposable observeVolumes(
    const HandleAddress& address, const QString& event, MountedVolumes::Change awaited)
{
    const auto handler = [=](MountedVolumes::Change change, const QString& folder) {
        // File managers show nothing that is mounted in a hidden folder, either.
        if (change != awaited || folder.contains("/."))
            return;
        // Of a volume that has gone only the path is left.
        const auto volume = MountedVolumes::shared().description(folder);
        const auto name = volume ? volume->name : QFileInfo(folder).fileName();
        watchers().deliver(address,
            { Value::dictionary({ { "type", event }, { "path", folder }, { "name", name } }) });
    };
    return MainQueue::sync([&] { return MountedVolumes::shared().observe(handler); });
}

Disposable observeSession(
    const HandleAddress& address, const QString& event, SystemEvents::Event awaited)
{
    return SystemEvents::shared().observe(awaited, [=](const std::shared_ptr<void>& delay) {
        watchers().deliver(address, { Value::dictionary({ { "type", event } }) });
        // Behind the callback, which may need the machine awake.
        address.queue->post([delay] {});
    });
}

using Observe = std::function<Disposable(const HandleAddress& address, const QString& event)>;

template <class Event>
Observe observes(Disposable (*observe)(const HandleAddress&, const QString&, Event), Event awaited)
{
    return [=](const HandleAddress& address, const QString& event) {
        return observe(address, event, awaited);
    };
}

const QMap<QString, Observe>& events()
{
    using Event = SystemEvents::Event;
    using Change = MountedVolumes::Change;
    static const QMap<QString, Observe> events {
        { "sleep", observes(observeSession, Event::Sleep) },
        { "wake", observes(observeSession, Event::Wake) },
        { "screenLocked", observes(observeSession, Event::ScreenLocked) },
        { "screenUnlocked", observes(observeSession, Event::ScreenUnlocked) },
        { "volumeMount", observes(observeVolumes, Change::Mounted) },
        { "volumeUnmount", observes(observeVolumes, Change::Unmounted) },
    };
    return events;
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [event] = arguments.all<QString>("Missing event argument");
    const auto callback = watcherCallback(arguments);
    if (watchers().isFull(api))
        return watchers().limitFailure();
    const auto observe = events().value(event);
    if (!observe) {
        return LuaResult::failure("Invalid event: " + event
            + ". Must be sleep, wake, screenLocked, screenUnlocked, volumeMount, or volumeUnmount");
    }
    return watchers().start(api, callback, event, [&](const HandleAddress& address) {
        Log::debug("[LuaPluginAPI+System] Started watcher ", address.id, " for event: ", event);
        return observe(address, event);
    });
}

}

const LuaAPIModule& systemModule()
{
    namespace System = SystemInformation;
    static const LuaAPIModule module {
        .path = "app.system",
        .permission = "system",
        .functions = {
            { .name = "osName", .handler = reads([] { return "macOS"; }) },
            { .name = "osVersion", .handler = reads([] { return SystemVersion::running().text(); }) },
            { .name = "osBuild", .handler = reads(System::kernelRelease) },
            { .name = "hostName", .handler = reads(System::hostName) },
            { .name = "userName", .handler = reads(System::userName) },
            { .name = "fullUserName", .handler = reads(System::fullUserName) },
            { .name = "env", .handler = env },
            { .name = "envAll", .handler = reads([] { return textTable(ProcessEnvironment::all()); }) },
            { .name = "setEnv", .handler = setEnv, .failureValue = false },
            { .name = "arch", .handler = reads([] { return "x86_64"; }) },
            { .name = "cpuCount", .handler = reads(System::processorCount) },
            { .name = "memory", .handler = reads([] { return describe(System::memory()); }) },
            { .name = "diskSpace", .handler = diskSpace },
            { .name = "deviceModel", .since = "1.3.0", .handler = reads(System::deviceModel) },
            { .name = "serialNumber", .since = "1.3.0", .handler = serialNumber },
            { .name = "hardwareUUID", .since = "1.3.0", .handler = hardwareUUID },
            { .name = "diskSerial", .since = "1.3.0", .handler = diskSerial },
            { .name = "isLoginItem", .since = "1.3.0", .handler = reads(LoginItem::isEnabled) },
            { .name = "setLoginItem", .since = "1.3.0", .handler = setLoginItem },
            { .name = "locale", .handler = reads(System::locale) },
            { .name = "language", .handler = reads([] { return preferredLanguages().value(0, "en"); }) },
            { .name = "timezone", .handler = reads(System::timeZone) },
            { .name = "uptime", .handler = reads(System::uptime) },
            { .name = "uuid", .handler = reads(uniqueId) },
            { .name = "timestamp", .handler = reads([] {
                  return double(QDateTime::currentMSecsSinceEpoch()) / 1000;
              }) },
            { .name = "watch", .since = "1.1.0", .handler = watch },
            watchers().stopAllWatchers(),
            watchers().listWatchers(),
        },
        .setup = [](LuaPluginAPI& api) { watchers().install(api); },
    };
    return module;
}
