#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Desktop/Devices/SleepBlocker.h"

#include <cmath>

namespace {

struct Wakelock {
    std::shared_ptr<void> block;
    QString type;
    QString reason;
    QDateTime created;
};

HandleRegistry<Wakelock>& wakelocks()
{
    static auto* registry = new HandleRegistry<Wakelock>({
        .type = "Wakelock",
        .idKey = "__wakelock_id",
        .idPrefix = "caf_",
        .stopFunction = "__wakelock_release",
        .method = "release",
        .notFoundMessage = "Assertion not found: ",
        .logTag = "[LuaPluginAPI+Wakelock]",
        .started = {},
        .stopped = "Released assertion ",
        .cleanedUp = {},
        .plural = "assertions",
    });
    return *registry;
}

void releaseAfter(const HandleAddress& address, double seconds)
{
    // Longer than any program runs; a timer couldn't count it.
    constexpr auto longest = 1e9;
    if (!(seconds > 0) || seconds > longest)
        return;
    // The plugin's own queue may be busy with the very function that has taken it.
    static auto* endings = new SerialQueue("wakelocks");
    endings->postAfter(std::chrono::milliseconds(std::llround(seconds * 1000)),
        [plugin = address.plugin, id = address.id] { wakelocks().stop(plugin, id); });
}

LuaResult preventSleep(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto options = arguments.options(0);
    const auto type = options.text("type").value_or("idle");
    const auto reason = options.text("reason").value_or("Plugin requested sleep prevention");
    if (type != "idle" && type != "display" && type != "system") {
        return LuaResult::failure("Invalid type: " + type + ". Must be idle, display, or system");
    }
    const auto target
        = type == "display" ? SleepBlocker::Target::Display : SleepBlocker::Target::Machine;
    std::shared_ptr<void> block;
    try {
        block = SleepBlocker::shared().block(target, reason);
    } catch (const AppError& error) {
        return LuaResult::failure(
            "Failed to create assertion: IOReturn " + QString::number(error.code()));
    }
    const auto address = wakelocks().newAddress(api);
    const std::shared_ptr<Wakelock> wakelock(
        new Wakelock { block, type, reason, QDateTime::currentDateTimeUtc() });
    auto handle = wakelocks().add(address, wakelock);
    Log::debug("[LuaPluginAPI+Wakelock] Created assertion ", address.id, " type=", type);
    const auto end = [address] { wakelocks().stop(address.plugin, address.id); };
    api.addRunEnding(end, wakelock);
    api.addUndo("wakelock " + address.id, end);
    releaseAfter(address, options.number("duration").value_or(0));
    return handle;
}

LuaResult list(LuaPluginAPI& api, const LuaArguments&)
{
    return wakelocks().list(api, [](const QString& id, const Wakelock& wakelock) {
        return Value::dictionary({
            { "id", id },
            { "type", wakelock.type },
            { "reason", wakelock.reason },
            { "createdAt", wakelock.created.toString(Qt::ISODate) },
        });
    });
}

}

const LuaAPIModule& wakelockModule()
{
    static const LuaAPIModule module {
        .path = "app.wakelock",
        .permission = "wakelock",
        .functions = {
            { .name = "preventSleep", .handler = preventSleep },
            wakelocks().stopAllFunction("releaseAll"),
            { .name = "list", .handler = list },
        },
        .setup = [](LuaPluginAPI& api) { wakelocks().install(api); },
    };
    return module;
}
