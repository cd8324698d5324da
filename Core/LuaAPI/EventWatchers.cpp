#include "Core/LuaAPI/EventWatchers.h"

LuaResult EventWatchers::start(LuaPluginAPI& api, const LuaFunction& callback, const QString& event,
    const Subscribe& subscribe)
{
    if (isFull(api))
        return limitFailure();
    const auto address = newAddress(api);
    auto watcher = std::make_shared<EventWatcher>(callback, event);
    watcher->subscription.insert(subscribe(address));
    return add(address, std::move(watcher));
}

LuaAPIFunc EventWatchers::stopAllWatchers() { return stopAllFunction("stopAllWatchers", "1.1.0"); }

LuaAPIFunc EventWatchers::listWatchers()
{
    return {
        .name = "listWatchers",
        .since = "1.1.0",
        .handler = [this](LuaPluginAPI& api, const LuaArguments&) -> LuaResult {
            return list(api, [](const QString& id, const EventWatcher& watcher) {
                return Value::dictionary({ { "id", id }, { "event", watcher.event } });
            });
        },
    };
}
