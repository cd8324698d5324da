#include "Core/LuaAPI/EventWatchers.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Session/SystemInformation.h"
#include "Platform/Desktop/Devices/PowerSupply.h"
#include "Platform/Desktop/Devices/ThermalState.h"

namespace {

const auto powerSourceChanged = QStringLiteral("powerSourceChanged");

EventWatchers& watchers()
{
    static auto* registry = new EventWatchers({
        .type = "PowerWatcher",
        .idKey = "__power_watcher_id",
        .idPrefix = "powr_",
        .stopFunction = "__power_watcher_stop",
        .limit = 5,
        .limitMessage = "Maximum power watcher limit reached (5)",
        .logTag = "[LuaPluginAPI+Power]",
    });
    return *registry;
}

void insertKnown(Value& table, const char* key, const Value& value)
{
    if (!value.isNull())
        table.insert(key, value);
}

LuaResult battery(LuaPluginAPI&, const LuaArguments&)
{
    const auto batteries = PowerSupply::shared().batteries();
    if (batteries.isEmpty())
        return nullptr;
    const auto& first = batteries.first();
    Value table = Value::Dictionary();
    if (const auto level = first.level()) {
        table.insert("level", *level);
        table.insert("currentCapacity", *first.charge);
        table.insert("maxCapacity", *first.fullCharge);
    }
    insertKnown(table, "isCharging", Value::orNull(first.isCharging));
    insertKnown(table, "cycleCount", Value::orNull(first.cycles));
    insertKnown(table, "health", Value::orNull(first.health));
    insertKnown(table, "temperature", Value::orNull(first.temperature));
    return table;
}

LuaResult isOnAC(LuaPluginAPI&, const LuaArguments&) { return PowerSupply::shared().isOnMains(); }

LuaResult timeRemaining(LuaPluginAPI&, const LuaArguments&)
{
    constexpr auto unknown = -1;
    constexpr auto unlimited = -2;
    auto& supply = PowerSupply::shared();
    if (supply.isOnMains())
        return unlimited;
    const auto time = supply.timeRemaining();
    return time ? Value(double(time->count()) / 60) : Value(unknown);
}

LuaResult thermalState(LuaPluginAPI&, const LuaArguments&)
{
    switch (::thermalState()) {
    case ThermalState::Unknown: return "unknown";
    case ThermalState::Nominal: return "nominal";
    case ThermalState::Fair: return "fair";
    case ThermalState::Serious: return "serious";
    case ThermalState::Critical: return "critical";
    }
    Q_UNREACHABLE();
}

LuaResult uptime(LuaPluginAPI&, const LuaArguments&) { return SystemInformation::uptime(); }

Value event()
{
    auto& supply = PowerSupply::shared();
    double level = -1;
    for (const auto& battery : supply.batteries())
        level = battery.level().value_or(level);
    return Value::dictionary({
        { "type", powerSourceChanged },
        { "isOnAC", supply.isOnMains() },
        { "batteryLevel", level },
    });
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.text(0) != powerSourceChanged)
        return LuaResult::failure("Invalid event. Must be powerSourceChanged");
    const auto callback = watcherCallback(arguments);
    if (watchers().isFull(api))
        return watchers().limitFailure();
    auto& supply = PowerSupply::shared();
    if (!supply.canObserve())
        return LuaResult::failure("Failed to create power source notification");
    return watchers().start(api, callback, powerSourceChanged, [&](const HandleAddress& address) {
        return supply.observe([address] { watchers().deliver(address, { event() }); });
    });
}

}

const LuaAPIModule& powerModule()
{
    static const LuaAPIModule module {
        .path = "app.power",
        .permission = "power",
        .functions = {
            { .name = "battery", .handler = battery },
            { .name = "isOnAC", .handler = isOnAC },
            { .name = "timeRemaining", .handler = timeRemaining },
            { .name = "thermalState", .handler = thermalState },
            { .name = "uptime", .handler = uptime },
            { .name = "watch", .since = "1.1.0", .handler = watch },
            watchers().stopAllWatchers(),
            watchers().listWatchers(),
        },
        .setup = [](LuaPluginAPI& api) { watchers().install(api); },
    };
    return module;
}
