#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/UI/WebPages.h"

#include <cmath>

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

const auto logTag = QStringLiteral("[LuaPluginAPI+Timer]");

/// A planned call of a plugin's function.
struct PluginTimer {
    LuaFunction callback;
    double seconds;
    bool repeats;
    QString loadedForm;
    Clock::time_point start = Clock::now();
    bool hasFailed = false;
    std::shared_ptr<const PluginWork> work {};
    DisposeBag plan {};
};

HandleRegistry<PluginTimer>& timers()
{
    static auto* registry = new HandleRegistry<PluginTimer>({ .type = "Timer",
        .idKey = "__timer_id",
        .idPrefix = "tmr_",
        .stopFunction = "__timer_stop",
        .limit = 100,
        .limitMessage = "Maximum timer limit reached (100)",
        .notFoundMessage = "Timer not found: ",
        .logTag = logTag,
        .started = {},
        .stopped = "Cancelled timer ",
        .cleanedUp = "Cleanup cancelled timer ",
        .plural = "timers" });
    return *registry;
}

/// On the plugin's queue. A timer that was stopped meanwhile does nothing.
void fire(const std::weak_ptr<LuaPluginAPI>& weak, qint64 plugin, const QString& id)
{
    const auto timer = timers().find(plugin, id);
    if (!timer)
        return;
    try {
        timer->callback.call();
        timer->hasFailed = false;
    } catch (const LuaError& error) {
        Log::error(logTag,
            timer->repeats ? " Repeating callback error for " : " Callback error for ", id, ": ",
            error);
        const auto api = weak.lock();
        // One that fails again and again tells it once, unless people have answered it once more.
        const bool isKnown = std::exchange(timer->hasFailed, true) && !(api && api->wasAnswered());
        // Timers also ask pages what people write there, who would take it for stored, and move
        // the bar of a panel on.
        if (api && !isKnown && !api->engine().isAskedToEnd())
            api->tellWhoeverWaits(error, timer->loadedForm,
                timer->work || api->wasWatched() || PluginWork::exists(*api->dialogs())
                    || WebPages::shared().isAnyOpen(api->pluginId()));
    }
    if (!timer->repeats)
        timers().take(plugin, id);
}

struct Kind {
    bool repeats;
    double least;
    QString tooShort;
    QString created;
};

LuaHandler create(const Kind& kind)
{
    return [kind](LuaPluginAPI& api, const LuaArguments& arguments) -> LuaResult {
        const auto [seconds] = arguments.all<double>("Missing seconds argument (number)");
        if (!(seconds >= kind.least) || std::isinf(seconds))
            return LuaResult::failure(kind.tooShort);
        const auto callback = watcherCallback(arguments);
        if (timers().isFull(api))
            return timers().limitFailure();

        // Farther away it would overflow, and the timer would fire at once.
        constexpr double longest = 100.0 * 365 * 24 * 3600;
        const auto delay = std::chrono::duration_cast<std::chrono::milliseconds>(
            Seconds(std::min(seconds, longest)));
        const auto address = timers().newAddress(api);
        // One that repeats may still fill the form the next time.
        const auto form = kind.repeats ? QString() : api.loadedForm();
        const auto timer = std::shared_ptr<PluginTimer>(
            new PluginTimer { callback, seconds, kind.repeats, form });
        // The task holds no queue, which would then keep itself alive. One that ends may.
        const auto kept = kind.repeats ? nullptr : api.keptAfterUpdate();
        const auto task = [weak = api.weak_from_this(), kept, plugin = address.plugin,
                              id = address.id] { fire(weak, plugin, id); };
        const auto plan
            = kind.repeats ? api.queue()->repeat(delay, task) : api.queue()->postAfter(delay, task);
        plan.disposedBy(timer->plan);
        if (!kind.repeats)
            timer->work = PluginWork::leftToLater(api);
        Log::debug(logTag, kind.created.arg(address.id).arg(seconds, 0, 'f', 6));
        return timers().add(address, timer);
    };
}

LuaResult list(LuaPluginAPI& api, const LuaArguments&)
{
    return timers().list(api, [](const QString& id, const PluginTimer& timer) {
        auto entry
            = Value::dictionary({ { "id", id }, { "type", timer.repeats ? "repeating" : "once" },
                { "interval", timer.seconds }, { "repeats", timer.repeats } });
        if (!timer.repeats) {
            const double left = timer.seconds - Seconds(Clock::now() - timer.start).count();
            entry.insert("remaining", std::round(std::max(left, 0.0) * 100) / 100);
        }
        return entry;
    });
}

}

const LuaAPIModule& timerModule()
{
    static const LuaAPIModule module {
        .path = "app.timer",
        .permission = "timer",
        .functions = {
            { .name = "after",
                .handler = create({ .repeats = false,
                    .least = 0.01,
                    .tooShort = "Delay must be at least 0.01 seconds",
                    .created = " Created one-shot timer %1 delay=%2s" }) },
            { .name = "start",
                .handler = create({ .repeats = true,
                    .least = 0.1,
                    .tooShort = "Interval must be at least 0.1 seconds",
                    .created = " Created repeating timer %1 interval=%2s" }) },
            timers().stopAllFunction("stopAll"),
            { .name = "list", .handler = list },
        },
        .setup = [](LuaPluginAPI& api) { timers().install(api); },
    };
    return module;
}
