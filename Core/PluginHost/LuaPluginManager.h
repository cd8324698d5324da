#pragma once

#include "Core/PluginHost/LuaPluginMenuItem.h"
#include "Core/PluginHost/PluginChangeOrder.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Values/Value.h"

#include <list>
#include <map>
#include <QSet>
#include <set>

class LuaPluginAPI;
class PluginEnvironment;
class PluginLocalization;

/// Hosts the plugins: loads each into a Lua state with a queue of its own, keeps them in step with
/// what is installed, and runs their menu actions.
///
/// Making the host loads nothing; `reloadAllPluginsAsync()` at the start of the application does,
/// and from then on it follows what is installed.
/// Everything may be called from any thread, but what loads or runs a plugin waits for it, and so
/// never on the main thread or a plugin's own.
class LuaPluginManager {
public:
    static LuaPluginManager& shared();
    LuaPluginManager();
    ~LuaPluginManager();

    static QString engineVersion();
    /// Does it need a newer version of the program?
    static bool isTooNew(const PluginMetadata& metadata);

    // Loading
    void loadEnabledPlugins();
    /// True when the plugin is loaded within 30 s. One that is loaded already is replaced.
    bool loadPluginEnvironment(
        const Plugin& plugin, const std::optional<PluginMetadata>& metadata = std::nullopt);
    /// Loads an enabled plugin that isn't.
    bool ensurePluginLoaded(const QString& pluginId);

    // Life cycle and changes: LuaPluginManager+Changes.cpp
    /// For a plugin that is about to be loaded; delivered after its next change.
    void enqueuePendingLifecycle(
        const QString& pluginId, const QString& method, const QStringList& arguments = {});
    void callLifecycle(
        const QString& pluginId, const QString& method, const QStringList& arguments = {});
    void unloadPluginEnvironment(const QString& pluginId);
    void unloadAllPlugins();
    /// Unloads all of them and waits for that, then does the work. Until it has ended, nothing else
    /// loads or changes plugins. What the work throws arrives here.
    void runWithoutPlugins(const std::function<void()>& work);
    void handlePluginChanged(const QString& action, const std::optional<QString>& pluginId);
    /// Brings all of them in line with what is installed. Those that run as they are installed go
    /// on undisturbed.
    void reloadAllPluginsAsync();
    void reloadAllPlugins();
    /// Would they begin this one anew? Reads its files.
    bool isOutdated(const QString& pluginId) const;
    /// For one whose permissions the user has changed: it may have given up what it was refused, or
    /// hold what it has lost. The answer comes when it runs again.
    Answer<bool> restartPluginAsync(const QString& pluginId);
    /// The same, but lets the function end that runs.
    void restartPluginWhenFree(const QString& pluginId);

    std::optional<Plugin> loadedPlugin(const QString& pluginId) const;
    QList<Plugin> allLoadedPlugins() const;
    bool isPluginActive(const QString& pluginId) const;
    bool hasEnvironment(const QString& pluginId) const;
    /// Does it do something that the user has asked it for?
    bool isAtWork(const QString& pluginId) const;
    enum class Successor { None, NewVersion };
    /// What the user would lose at the plugin's end, in a sentence; empty for nothing. On the main
    /// thread.
    QString lossAtEnd(const QString& pluginId, Successor successor = Successor::None) const;

    // Menus: LuaPluginManager+Menus.cpp
    std::optional<QList<LuaPluginMenuItem>> getPluginMenuItems(const QString& pluginId) const;
    std::shared_ptr<const PluginLocalization> pluginLocalization(const QString& pluginId) const;
    /// Replaces the text's placeholders by the plugin's translations.
    QString localizedString(const QString& text, const QString& pluginId) const;
    /// What the plugin calls the entry for this selection. Waits half a second at most, so a menu
    /// may ask on the main thread.
    QString getDynamicMenuTitle(const QString& pluginId, const QString& menuId,
        const QString& defaultTitle, const std::optional<QString>& targetedURL,
        const QStringList& selectedURLs) const;

    // Menu actions: LuaPluginManager+Execution.cpp
    /// Runs the handler of a menu entry and answers what it returns; throws a LuaError. A second
    /// click on an entry that still waits for an answer only brings the question to the front, and
    /// throws a PluginActionDropped.
    Value executePlugin(const QString& pluginId, const QString& menuId,
        const std::optional<QString>& targetedURL, const QStringList& selectedURLs,
        const QString& privilege);
    /// Has the user cancelled what the handler that ran last has shown the progress of?
    bool wasCancelled(const QString& pluginId) const;
    /// For a question of the plugin that has got lost behind other windows. False when none is
    /// open.
    bool bringQuestionToFront(const QString& pluginId) const;

private:
    /// A load that others may wait for, too.
    struct Load;
    enum class Existing { Kept, Replaced };
    struct PendingLifecycleEvent {
        QString pluginId;
        QString method;
        QStringList arguments;
    };

    std::shared_ptr<PluginEnvironment> environment(const QString& pluginId) const;
    /// The same, but waits for a load that is under way.
    std::shared_ptr<PluginEnvironment> settledEnvironment(const QString& pluginId) const;

    // These throw a PluginLoadError. What is wrong with a plugin is in the log by then.

    /// Looks at the files before any of them runs.
    void check(const Plugin& plugin, const PluginMetadata& metadata) const;
    void load(const Plugin& plugin, const PluginMetadata& metadata, Existing existing);
    void checkAndLoad(
        const Plugin& plugin, const std::optional<PluginMetadata>& metadata, Existing existing);
    void loadWhenMissing(const QString& pluginId);

    void runLoad(const std::shared_ptr<Load>& load);

    void applyChange(const QString& action, const QString& pluginId);
    /// Tells the user when it can't be loaded.
    void loadChanged(const Plugin& plugin);
    /// Once for each plugin: it is tried again whenever all are loaded.
    void tellOfFailedStart(const Plugin& plugin, const std::exception_ptr& error);
    void reloadNow();
    void unloadAllNow();
    void unloadOutdated();
    bool isUpToDate(const PluginEnvironment& environment, const QList<Plugin>& enabled) const;
    void endRunningLoads();
    /// With the state lock held, for one that is to be unloaded and may be busy for long. The next
    /// environment, which may start at once, wants the same keys.
    void retire(LuaPluginAPI& api, const QString& pluginId);
    /// A click may come while it is being unloaded, and `onUnload` still has to store something.
    void awaitUnloading(const QString& pluginId) const;
    /// What the plugin's earlier environment still runs must not spoil what the next one stores.
    void lockOutEarlier(const QString& pluginId);
    void forget(const QString& pluginId);
    /// All that waits when no plugin is named. Answers whether there was any.
    bool deliverPendingLifecycle(const std::optional<QString>& pluginId = std::nullopt);

    /// The permissions refused just now. Throws when the plugin has gone meanwhile.
    QSet<QString> preflightConsent(const PluginEnvironment& environment) const;
    qsizetype clickCount(const QString& pluginId) const;
    /// An open question looks as if it were about the files that have just been chosen. Tells when
    /// it is about others, and throws.
    void refuseWhileAskingAboutOthers(const QString& pluginId, const QStringList& files) const;
    /// Would something end with the environment that people have asked for? A task with a progress
    /// panel would stop halfway, a page would close in which somebody writes, and a reminder would
    /// never come, nor one that is about to be set in a form.
    bool isInUse(const PluginEnvironment& environment, qsizetype ownClicks = 0) const;
    /// Unless the outdated one has gone already; without one in any case.
    Answer<bool> restart(
        const QString& pluginId, const std::shared_ptr<PluginEnvironment>& outdated);
    void restartNow(const QString& pluginId, const std::shared_ptr<PluginEnvironment>& outdated);
    /// With other permissions. Waits for what people do with it, and for what that has left. On its
    /// queue.
    void restartWhenFree(const std::weak_ptr<PluginEnvironment>& weak,
        const std::function<bool(LuaPluginAPI& api)>& hasLeftWork,
        std::chrono::seconds pause = std::chrono::seconds(1));

    // Guards one look at the tables and the shortcuts that go with an entry, never Lua or a wait.
    mutable std::mutex m_stateLock;
    std::map<QString, std::shared_ptr<PluginEnvironment>> m_pluginEnvironments;
    std::map<QString, std::shared_ptr<Load>> m_loads;
    /// The last one that was unloaded of each plugin. It may still run.
    std::map<QString, std::weak_ptr<LuaPluginAPI>> m_earlier;
    /// Answered when the latest unloading has ended.
    std::map<QString, Answer<bool>> m_unloading;
    std::map<QString, Plugin> m_loadedPlugins;
    QSet<QString> m_residentPluginIds;
    std::set<QString> m_toldFailures;
    QList<PendingLifecycleEvent> m_pendingLifecycleEvents;
    bool m_hasLoadedAll = false;
    struct Click {
        QString pluginId;
        QString menuId;
        QStringList files;
    };
    /// Those that haven't ended, the oldest first.
    std::list<Click> m_clicks;

    PluginChangeOrder m_changes;
    DisposeBag m_disposeBag;
};
