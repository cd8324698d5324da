#pragma once

#include "Platform/Base/Queues/Disposable.h"

#include <chrono>
#include <memory>

class AwaitedDialogs;
class LuaPluginAPI;
class Plugin;

/// What a plugin does because the user has just asked for it, as long as this lives. It ends half
/// done with this program. A callback's failure handler can hold it, for that goes with the call.
class PluginWork {
public:
    /// The dialogs are those in which the plugin waits for the user. A function is given its
    /// plugin, which the desktop names to those who log out meanwhile.
    explicit PluginWork(
        std::shared_ptr<const AwaitedDialogs> dialogs, const Plugin* plugin = nullptr);
    ~PluginWork();
    /// For a task, or a timer that fires once, when a function begins it that the user has called
    /// or answered. Nothing for others: they may begin themselves again and again.
    static std::shared_ptr<const PluginWork> leftToLater(const LuaPluginAPI& api);
    PluginWork(const PluginWork&) = delete;
    PluginWork& operator=(const PluginWork&) = delete;

    /// Is any plugin at work, rather than waiting for the user? One that has taken longer than an
    /// action may counts no more: it hangs, or waits for something that never comes.
    static bool exists();
    /// The same for the plugin that has these dialogs.
    static bool exists(const AwaitedDialogs& dialogs);

private:
    bool goesOn() const;
    void warnBeforeLogouts(const Plugin& plugin);

    const std::shared_ptr<const AwaitedDialogs> m_dialogs;
    const bool m_isFunction;
    const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
    DisposeBag m_looks;
};
