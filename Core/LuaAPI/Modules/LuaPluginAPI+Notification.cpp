#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Session/DistributedNotificationCenter.h"
#include "Platform/Base/Values/TextKeys.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"

namespace {

/// Hears a notification for as long as it lives.
struct NotificationObserver {
    DisposeBag observation;
};

HandleRegistry<NotificationObserver>& observers()
{
    static auto* registry = new HandleRegistry<NotificationObserver>({ .limit = 50,
        .limitMessage = "Too many notification observers (max 50)",
        .logTag = "[Notification]",
        .started = {},
        .stopped = {},
        .cleanedUp = {},
        .plural = "observer(s)" });
    return *registry;
}

LuaResult show(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto title = arguments.shownText(0);
    const auto message = arguments.shownText(1);
    if (!title || !message)
        return LuaResult::failure("Missing title or message argument");
    Log::info("[LuaPluginAPI] showNotification: ", *title);
    UserNotificationCenter::shared().post(
        { .title = *title, .body = *message }, [](const Outcome<void>& outcome) {
            if (!outcome)
                Log::error(
                    "[LuaPluginAPI] Failed to show notification (direct): ", outcome.errorText());
        });
    return true;
}

LuaResult observe(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [name] = arguments.all<QString>("Missing notification name");
    if (arguments.count() < 2)
        return LuaResult::failure("Missing callback function");
    if (observers().isFull(api))
        return observers().limitFailure();
    const auto callback = arguments.function(1);
    if (!callback)
        return LuaResult::failure("Invalid callback function");

    const auto observer = std::make_shared<NotificationObserver>();
    // The function itself goes onto the plugin's queue, so that what was sent before `unobserve`
    // still arrives.
    DistributedNotificationCenter::shared()
        .observe(name,
            [name = name, callback = *callback, queue = api.queue(), plugin = api.weak_from_this()](
                const Notification& notification) {
                Value::List values { name };
                if (hasTextKeysOnly(notification.info))
                    values.append(notification.info);
                queue->post([=] {
                    // The version that has replaced a busy one has heard it, too.
                    const auto api = plugin.lock();
                    if (!api || api->engine().isOver())
                        return;
                    try {
                        callback.call(values);
                    } catch (const LuaError& error) {
                        Log::error("[Notification] Observer callback error: ", error);
                        if (api->wasWatched())
                            api->showFailure(error);
                    }
                });
            })
        .disposedBy(observer->observation);
    const auto id = uniqueId();
    observers().add({ api.number(), id, api.queue() }, observer);
    Log::debug("[Notification] Observing '", name, "' with id: ", id);
    return id;
}

LuaResult unobserve(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id] = arguments.all<QString>("Missing observer id");
    if (!observers().stop(api.number(), id))
        return LuaResult::failure("Observer not found: " + id);
    Log::debug("[Notification] Removed observer: ", id);
    return true;
}

LuaResult post(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [name] = arguments.all<QString>("Missing notification name");
    const auto information = arguments.options(1);
    if (!information && !arguments.valueUnlessFailed(1).isNull())
        return LuaResult::failure("The second argument must be a table with text keys");
    DistributedNotificationCenter::shared().post(name, information.asValue());
    Log::debug("[Notification] Posted: ", name);
    return true;
}

}

const LuaAPIModule& notificationModule()
{
    static const LuaAPIModule module {
        .path = "app.notification",
        .functions = { { .name = "show", .handler = show, .failureValue = false } },
    };
    return module;
}

const LuaAPIModule& notificationObserveModule()
{
    static const LuaAPIModule module {
        .path = "app.notification",
        .permission = "notification",
        .gatingPath = "app.notification.observe",
        .functions = {
            { .name = "observe", .handler = observe },
            { .name = "unobserve", .handler = unobserve, .failureValue = false },
            observers().stopAllFunction("unobserveAll"),
            { .name = "post", .handler = post, .failureValue = false, .takesFunctions = false },
        },
        .setup = [](LuaPluginAPI& api) { observers().installCleanup(api); },
    };
    return module;
}
