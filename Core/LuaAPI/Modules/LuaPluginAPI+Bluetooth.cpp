#include "Core/LuaAPI/EventWatchers.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Desktop/Devices/BluetoothDevices.h"
#include "Platform/Desktop/Devices/PrivacyState.h"

namespace {

using Device = BluetoothDevices::Device;

EventWatchers& watchers()
{
    static auto* registry = new EventWatchers({
        .type = "BluetoothWatcher",
        .idKey = "__bt_watcher_id",
        .idPrefix = "bt_",
        .stopFunction = "__bt_watcher_stop",
        .limit = 10,
        .limitMessage = "Maximum bluetooth watcher limit reached (10)",
        .logTag = "[LuaPluginAPI+Bluetooth]",
        .started = {},
    });
    return *registry;
}

/// Hears of devices for all plugins, from the first watcher until a clean-up that leaves none.
class SharedObservation {
public:
    static SharedObservation& shared()
    {
        static auto* observation = new SharedObservation;
        return *observation;
    }

    /// To be held until a new watcher counts: another plugin's clean-up may be looking for the last
    /// one just now.
    std::unique_lock<std::mutex> hold() { return std::unique_lock(m_mutex); }

    Disposable subscribe(const Subject<Device>::Handler& handler)
    {
        const auto subscription = m_changes.subscribe(handler);
        if (!m_observation) {
            m_observation
                = BluetoothDevices::shared().observe([changes = m_changes](const Device& device) {
                      Log::debug("[BluetoothWatcherDelegate] Device ",
                          device.isConnected ? "connected: " : "disconnected: ",
                          device.name.value_or("Unknown"), " (", device.address, ")");
                      changes.send(device);
                  });
            Log::debug("[LuaPluginAPI+Bluetooth] Registered global connect notification");
        }
        return subscription;
    }

    void endWithoutWatchers()
    {
        std::scoped_lock lock(m_mutex);
        if (!m_observation || !watchers().isEmpty())
            return;
        m_observation->dispose();
        m_observation.reset();
        Log::debug("[LuaPluginAPI+Bluetooth] Released global bluetooth delegate");
    }

private:
    std::mutex m_mutex;
    std::optional<Disposable> m_observation;
    Subject<Device> m_changes;
};

Value describe(const Device& device)
{
    return Value::dictionary(
        { { "name", device.name.value_or("Unknown") }, { "address", device.address } });
}

LuaResult isEnabled(LuaPluginAPI&, const LuaArguments&)
{
    return PrivacyState::shared().bluetooth().value() == BluetoothState::PoweredOn;
}

LuaResult pairedDevices(LuaPluginAPI&, const LuaArguments&)
{
    Value::List devices;
    for (const auto& device : BluetoothDevices::shared().paired()) {
        auto table = describe(device);
        table.insert("isConnected", device.isConnected);
        devices.append(table);
    }
    return devices;
}

LuaResult connectedDevices(LuaPluginAPI&, const LuaArguments&)
{
    Value::List devices;
    for (const auto& device : BluetoothDevices::shared().paired()) {
        if (device.isConnected)
            devices.append(describe(device));
    }
    return devices;
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [event]
        = arguments.all<QString>("Missing event argument (deviceConnected, deviceDisconnected)");
    if (event != "deviceConnected" && event != "deviceDisconnected") {
        return LuaResult::failure(
            "Invalid event: " + event + ". Must be deviceConnected or deviceDisconnected");
    }
    const auto callback = watcherCallback(arguments);
    const auto hold = SharedObservation::shared().hold();
    return watchers().start(api, callback, event, [&](const HandleAddress& address) {
        Log::debug("[LuaPluginAPI+Bluetooth] Started watcher ", address.id, " for event: ", event);
        return SharedObservation::shared().subscribe(
            [callback, event = event, isConnection = event == "deviceConnected"](
                const Device& device) {
                if (device.isConnected != isConnection)
                    return;
                auto table = describe(device);
                table.insert("type", event);
                // An event that was on its way when its watcher stopped still arrives.
                callback.post({ table });
            });
    });
}

LuaAPIFunc stopAllWatchers()
{
    auto function = watchers().stopAllWatchers();
    function.handler
        = [stopAll = function.handler](LuaPluginAPI& api, const LuaArguments& arguments) {
              auto result = stopAll(api, arguments);
              SharedObservation::shared().endWithoutWatchers();
              return result;
          };
    return function;
}

}

const LuaAPIModule& bluetoothModule()
{
    static const LuaAPIModule module {
        .path = "app.bluetooth",
        .permission = "bluetooth",
        .systemCapability = SystemCapability::Bluetooth,
        .functions = {
            { .name = "isEnabled", .since = "1.1.0", .handler = isEnabled },
            { .name = "pairedDevices", .since = "1.1.0", .handler = pairedDevices },
            { .name = "connectedDevices", .since = "1.1.0", .handler = connectedDevices },
            { .name = "watch", .since = "1.1.0", .handler = watch },
            stopAllWatchers(),
            watchers().listWatchers(),
        },
        .setup =
            [](LuaPluginAPI& api) {
                watchers().install(api);
                api.addCleanupHandler([] { SharedObservation::shared().endWithoutWatchers(); });
            },
    };
    return module;
}
