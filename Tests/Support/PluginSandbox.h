#pragma once

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Tests/Support/Background.h"

/// A plugin in the real engine, with the whole API and a queue of its own. Its data lies in the
/// container of the process.
class PluginSandbox {
public:
    struct Plugin {
        /// An existing plugin folder; without one a small plugin is made.
        QString folder = {};
        /// What it declares instead of what its manifest says.
        std::optional<QStringList> permissions = {};
    };
    explicit PluginSandbox(const Plugin& plugin);
    /// A small plugin that declares these permissions.
    explicit PluginSandbox(const QStringList& permissions = { "*" });
    ~PluginSandbox();

    LuaPluginAPI& api() const { return *m_api; }

    /// Runs Lua code, as a menu action does, and answers its last value; throws what fails.
    Value run(const QString& code);
    /// The same as one line of JSON, or the message of the failure.
    QString result(const QString& code);
    /// Waits until no coroutine of `app.thread` is going to do anything more.
    void waitForCoroutines();
    /// Does work on the plugin's queue, while the main thread goes on with its events.
    template <class Work> auto onQueue(Work work)
    {
        return inBackground(std::move(work), [this](auto task) { m_queue->post(std::move(task)); });
    }

    /// Lets go of the plugin and waits until everything of it has ended.
    void unload();

private:
    std::shared_ptr<SerialQueue> m_queue;
    std::shared_ptr<LuaPluginAPI> m_api;
};

/// One line of JSON, in which every key is a text.
QString lineOfJson(const Value& value);
/// The same for people, who would take `\/` in a path for a fault.
QString readableJson(const Value& value);
