#pragma once

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/PluginHost/LuaPluginMenuItem.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginMetadata.h"

#include <atomic>
#include <QDateTime>
#include <QMap>

/// One loaded plugin: its Lua, its API object, its menu items, and all that runs on its queue.
/// Whoever calls it doesn't wait, unless the name says so; nobody waits on the plugin's own queue.
class PluginEnvironment : public std::enable_shared_from_this<PluginEnvironment> {
public:
    static std::shared_ptr<LuaPluginAPI> makeAPI(
        std::shared_ptr<SerialQueue> queue, const PluginMetadata& metadata);
    /// On the plugin's queue: prepares its Lua and runs its main script. Throws what fails.
    static std::shared_ptr<PluginEnvironment> load(
        std::shared_ptr<LuaPluginAPI> api, const Plugin& plugin, const PluginMetadata& metadata);
    /// Nothing stops a search for a pattern, say, or a finalizer, but the end of the application.
    static void tellThatItRunsOn(const Plugin& plugin);
    static void tellThatItFailed(const Plugin& plugin, const QString& explanation);
    enum class Occasion { Change, Start };
    /// Tells the user when `onLoad` or `onUpdate` fails, which have been posted before. At a start,
    /// not of a plugin that lacks a permission: who has refused it would read so each time.
    void postTellingOfFailure(Occasion occasion);

    const Plugin& plugin() const { return m_plugin; }
    const QList<LuaPluginMenuItem>& menuItems() const { return m_menuItems; }
    LuaPluginAPI& api() const { return *m_api; }
    /// Are its scripts, manifest and translations still those that it was loaded from?
    bool hasCurrentFiles() const { return m_files == codeFiles(m_plugin.installPath); }

    void postOnLoad();
    /// Calls `onUpdate` when the plugin hasn't heard of its last update. When that fails, it is
    /// called again before the next action and after the next loading.
    void postNotedUpdate();
    /// Calls a life-cycle method when the plugin has it; at most 5 s are waited for.
    void callLifecycleAndWait(const QString& method, const QStringList& arguments);
    /// Ends what the plugin has running and calls `onUnload`. Both have 5 s, and as much again to
    /// end when they are told to.
    void unloadAndWait();
    /// Only ends what it has running: another environment takes its place.
    void cleanUpAndWait();

    bool hasBeenToldOfUninstallation() const { return m_api->isUninstalled(); }

    /// What the user has chosen, and where.
    struct Selection {
        QStringList files;
        QString currentDirectory;
    };
    /// The plugin's own title for an entry; the default when it has none, takes too long or hasn't
    /// answered the last time yet.
    QString dynamicTitleAndWait(
        const QString& menuId, const QString& defaultTitle, const Selection& selection);
    /// The handler's outcome; nothing when it takes too long.
    std::optional<Outcome<Value>> callHandlerAndWait(const QString& menuId,
        const Selection& selection, const QString& privilege,
        const QSet<QString>& refusedPermissions);

private:
    /// When each was changed, by its path.
    using CodeFiles = QMap<QString, QDateTime>;
    static CodeFiles codeFiles(const QString& folder);

    PluginEnvironment(Plugin plugin, std::shared_ptr<LuaPluginAPI> api, CodeFiles files);

    bool hasMethod(const char* name);
    Outcome<void> callLifecycle(const QString& method, const QStringList& arguments);
    /// Throws when `onUpdate` fails.
    void finishNotedUpdate();
    void post(std::function<void(PluginEnvironment&)> work);
    /// False when the work hasn't ended in time; it goes on then.
    bool postAndWait(std::chrono::milliseconds limit, std::function<void(PluginEnvironment&)> work);
    /// The same for the last work. What runs before has a time limit of its own.
    bool endAndWait(std::function<void(PluginEnvironment&)> work);
    /// Waits for the begin and the end of the last work, and ends what takes too long.
    bool endsInTime(const QList<Answer<bool>>& events);
    /// Shows that a click waits for other work of the plugin. False when that takes too long; throws
    /// when the person takes the click back.
    bool awaitTurn(const Answer<bool>& begin) const;

    const Plugin m_plugin;
    const std::shared_ptr<LuaPluginAPI> m_api;
    const CodeFiles m_files;
    QList<LuaPluginMenuItem> m_menuItems;
    /// Used on the plugin's queue only.
    QString m_failure;
    bool m_hasWarnedOfUpdate = false;
    std::atomic<bool> m_owesTitle = false;
};
