#pragma once

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/UniqueId.h"

/// How a module names its handles.
struct HandleNames {
    /// "PowerWatcher": the handle's `__type`; its metatable is the global `__PowerWatcherMT`.
    QString type = {};
    /// "__power_watcher_id": where the handle table keeps its id.
    QString idKey = {};
    /// "powr_"
    QString idPrefix = {};
    /// "__power_watcher_stop": the hidden function behind the handle's method.
    QString stopFunction = {};
    QString method = QStringLiteral("stop");
    /// Live handles of one plugin; 0 = any number.
    int limit = 0;
    /// The failure of a call beyond the limit.
    QString limitMessage = {};
    /// Comes before the id of a handle that isn't there.
    QString notFoundMessage = QStringLiteral("Watcher not found: ");
    /// "[LuaPluginAPI+Power]", which begins the module's log lines.
    QString logTag = {};
    /// The log's words before a handle's id; without them it has no line.
    QString started = QStringLiteral("Started watcher ");
    QString stopped = QStringLiteral("Stopped watcher ");
    QString cleanedUp = QStringLiteral("Cleanup stopped watcher ");
    /// What the log calls several of them.
    QString plural = QStringLiteral("watchers");
};

/// Names one handle of one plugin, also before it is added and after it has gone. Copy it into
/// whatever the system calls.
struct HandleAddress {
    qint64 plugin;
    QString id;
    std::shared_ptr<SerialQueue> queue;
    /// Only for watchers, whose failures it may have to show.
    std::weak_ptr<LuaPluginAPI> api = {};
};

/// The callback of `watch(event, callback)`. Throws what is wrong with it.
LuaFunction watcherCallback(const LuaArguments& arguments);

/// The live handles of one module, of all plugins. It lives as long as the process:
/// ```
/// HandleRegistry<PowerWatcher>& powerWatchers()
/// {
///     static auto* registry = new HandleRegistry<PowerWatcher>({ .type = "PowerWatcher", … });
///     return *registry;
/// }
/// ```
/// `Entry` is the module's own type. Destroying one undoes its registration with the system; that
/// happens without the registry's lock, on the thread that stops it. For `deliver` it has a member
/// `LuaFunction callback`.
template <class Entry> class HandleRegistry {
public:
    explicit HandleRegistry(HandleNames names)
        : m_names(std::move(names))
    {
    }

    /// For the module's set-up: metatable, hidden function, clean-up.
    void install(LuaPluginAPI& api);
    /// The clean-up alone.
    void installCleanup(LuaPluginAPI& api);
    /// A row of the module's table: the function that stops all handles of the plugin.
    LuaAPIFunc stopAllFunction(const QString& name, const QString& since = QStringLiteral("1.0.0"));

    bool isFull(const LuaPluginAPI& api) const;
    LuaResult limitFailure() const { return LuaResult::failure(m_names.limitMessage); }

    /// The address of a new handle; make the entry with it, then add it.
    HandleAddress newAddress(LuaPluginAPI& api);
    /// Answers the table that Lua gets.
    Value add(const HandleAddress& address, std::shared_ptr<Entry> entry);
    std::shared_ptr<Entry> find(qint64 plugin, const QString& id) const;
    /// Takes a handle out without a word; null when the plugin has none of that id.
    std::shared_ptr<Entry> take(qint64 plugin, const QString& id);
    /// False when the plugin has no such handle.
    bool stop(qint64 plugin, const QString& id);
    void stopAll(qint64 plugin);
    /// The live handles of the plugin. From any thread.
    QStringList ids(qint64 plugin) const;
    /// One value for each live handle of the plugin.
    Value list(const LuaPluginAPI& api,
        const std::function<Value(const QString& id, const Entry& entry)>& describe) const;

    /// No plugin has a live handle.
    bool isEmpty() const;

    /// Calls the handle's callback on the plugin's queue, if the handle still lives by then. From
    /// any thread. The user reads its error after having answered it or seen its progress
    /// panel. Otherwise it is dropped unless someone wants it. The handle goes on.
    void deliver(const HandleAddress& address, const Value::List& arguments,
        const std::function<void(const LuaError&)>& failed = {});
    /// The same at once, for work that is on the plugin's queue.
    void call(const HandleAddress& address, const Value::List& arguments,
        const std::function<void(const LuaError&)>& failed) const;

private:
    void log(const QString& words, const QString& id) const
    {
        if (!words.isEmpty())
            Log::debug(m_names.logTag, " ", words, id);
    }

    using Handles = std::map<QString, std::shared_ptr<Entry>>;

    const HandleNames m_names;
    mutable std::mutex m_mutex;
    std::map<qint64, Handles> m_handles;
};

template <class Entry> void HandleRegistry<Entry>::install(LuaPluginAPI& api)
{
    api.engine().execute(
        QStringLiteral("__%1MT = { __index = { %2 = function(self)"
                       " return %3(self.%4) end } }")
            .arg(m_names.type, m_names.method, m_names.stopFunction, m_names.idKey));
    api.registerHiddenFunctions({ {
        .name = m_names.stopFunction,
        .handler = [this](LuaPluginAPI& api, const LuaArguments& arguments) -> LuaResult {
            const auto id = arguments.text(0);
            if (!id)
                return LuaResult::failure("Invalid arguments");
            if (!stop(api.number(), *id))
                return LuaResult::failure(m_names.notFoundMessage + *id);
            return true;
        },
        .failureValue = false,
    } });
    installCleanup(api);
}

template <class Entry> void HandleRegistry<Entry>::installCleanup(LuaPluginAPI& api)
{
    api.addCleanupHandler([this, plugin = api.number()] { stopAll(plugin); });
}

template <class Entry>
LuaAPIFunc HandleRegistry<Entry>::stopAllFunction(const QString& name, const QString& since)
{
    return {
        .name = name,
        .since = since,
        .handler = [this](LuaPluginAPI& api, const LuaArguments&) -> LuaResult {
            stopAll(api.number());
            return true;
        },
    };
}

template <class Entry> bool HandleRegistry<Entry>::isFull(const LuaPluginAPI& api) const
{
    std::scoped_lock lock(m_mutex);
    const auto handles = m_handles.find(api.number());
    return m_names.limit > 0 && handles != m_handles.end()
        && handles->second.size() >= static_cast<size_t>(m_names.limit);
}

template <class Entry> HandleAddress HandleRegistry<Entry>::newAddress(LuaPluginAPI& api)
{
    std::scoped_lock lock(m_mutex);
    const auto isTaken = [this](const QString& id) {
        return std::ranges::any_of(
            m_handles, [&](const auto& plugin) { return plugin.second.contains(id); });
    };
    QString id;
    do {
        id = m_names.idPrefix + uniqueId().left(8);
    } while (isTaken(id));
    return { api.number(), id, api.queue(), api.weak_from_this() };
}

template <class Entry>
Value HandleRegistry<Entry>::add(const HandleAddress& address, std::shared_ptr<Entry> entry)
{
    {
        std::scoped_lock lock(m_mutex);
        m_handles[address.plugin][address.id] = std::move(entry);
    }
    log(m_names.started, address.id);
    return Value::dictionary({ { m_names.idKey, address.id }, { "__type", m_names.type } });
}

template <class Entry>
std::shared_ptr<Entry> HandleRegistry<Entry>::find(qint64 plugin, const QString& id) const
{
    std::scoped_lock lock(m_mutex);
    const auto handles = m_handles.find(plugin);
    if (handles == m_handles.end())
        return {};
    const auto handle = handles->second.find(id);
    return handle == handles->second.end() ? nullptr : handle->second;
}

template <class Entry>
std::shared_ptr<Entry> HandleRegistry<Entry>::take(qint64 plugin, const QString& id)
{
    std::scoped_lock lock(m_mutex);
    const auto handles = m_handles.find(plugin);
    if (handles == m_handles.end())
        return {};
    const auto handle = handles->second.extract(id);
    return handle ? handle.mapped() : nullptr;
}

template <class Entry> bool HandleRegistry<Entry>::stop(qint64 plugin, const QString& id)
{
    // It ends here, without the lock.
    if (!take(plugin, id))
        return false;
    log(m_names.stopped, id);
    return true;
}

template <class Entry> void HandleRegistry<Entry>::stopAll(qint64 plugin)
{
    typename std::map<qint64, Handles>::node_type handles;
    {
        std::scoped_lock lock(m_mutex);
        handles = m_handles.extract(plugin);
    }
    if (!handles || handles.mapped().empty())
        return;
    const auto count = handles.mapped().size();
    for (auto& [id, entry] : handles.mapped()) {
        entry.reset();
        log(m_names.cleanedUp, id);
    }
    Log::info(m_names.logTag, " Cleaned up ", count, " ", m_names.plural);
}

template <class Entry> QStringList HandleRegistry<Entry>::ids(qint64 plugin) const
{
    std::scoped_lock lock(m_mutex);
    QStringList ids;
    if (const auto handles = m_handles.find(plugin); handles != m_handles.end()) {
        for (const auto& [id, entry] : handles->second)
            ids.append(id);
    }
    return ids;
}

template <class Entry>
Value HandleRegistry<Entry>::list(const LuaPluginAPI& api,
    const std::function<Value(const QString& id, const Entry& entry)>& describe) const
{
    Handles handles;
    {
        std::scoped_lock lock(m_mutex);
        const auto found = m_handles.find(api.number());
        if (found != m_handles.end())
            handles = found->second;
    }
    Value::List descriptions;
    for (const auto& [id, entry] : handles)
        descriptions.append(describe(id, *entry));
    return descriptions;
}

template <class Entry> bool HandleRegistry<Entry>::isEmpty() const
{
    std::scoped_lock lock(m_mutex);
    return std::ranges::all_of(m_handles, [](const auto& plugin) { return plugin.second.empty(); });
}

template <class Entry>
void HandleRegistry<Entry>::deliver(const HandleAddress& address, const Value::List& arguments,
    const std::function<void(const LuaError&)>& failed)
{
    address.queue->post([this, address, arguments, failed] {
        call(address, arguments, [&](const LuaError& error) {
            if (failed)
                failed(error);
            const auto api = address.api.lock();
            if (api && api->wasWatched())
                api->showFailure(error);
        });
    });
}

template <class Entry>
void HandleRegistry<Entry>::call(const HandleAddress& address, const Value::List& arguments,
    const std::function<void(const LuaError&)>& failed) const
{
    auto entry = find(address.plugin, address.id);
    if (!entry)
        return;
    // One that stops itself shall end at once, also when its callback then waits for the user.
    const auto callback = entry->callback;
    entry.reset();
    try {
        callback.call(arguments);
    } catch (const LuaError& error) {
        if (failed)
            failed(error);
    }
}
