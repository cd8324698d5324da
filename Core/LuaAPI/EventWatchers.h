#pragma once

#include "Core/LuaAPI/HandleRegistry.h"

/// What a plugin has started with `watch(event, callback)`.
struct EventWatcher {
    LuaFunction callback;
    QString event;
    DisposeBag subscription {};
};

/// The watchers of one module.
class EventWatchers : public HandleRegistry<EventWatcher> {
public:
    using HandleRegistry::HandleRegistry;

    /// Makes the handle that `watch` answers with, or fails at the limit. The subscription ends
    /// with the handle.
    using Subscribe = std::function<Disposable(const HandleAddress& address)>;
    LuaResult start(LuaPluginAPI& api, const LuaFunction& callback, const QString& event,
        const Subscribe& subscribe);

    // The rows of the module's table.
    LuaAPIFunc stopAllWatchers();
    LuaAPIFunc listWatchers();
};
