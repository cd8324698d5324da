#include "Core/Data/AppDatabase.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/Notifications.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginEnvironment.h"
#include "Core/PluginHost/PluginFailures.h"
#include "Core/PluginHost/PluginHostLimits.h"
#include "Core/PluginHost/PluginLoad.h"
#include "Core/PluginHost/PluginLoadError.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/UI/FormDialogController.h"
#include "Core/UI/GlobalHotkeys.h"
#include "Core/UI/RemoteForms.h"
#include "Core/UI/WebPages.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <algorithm>
#include <QScopeGuard>

void LuaPluginManager::enqueuePendingLifecycle(
    const QString& pluginId, const QString& method, const QStringList& arguments)
{
    {
        std::scoped_lock lock(m_stateLock);
        // What still waits belongs to an earlier installation, which has gone.
        if (method == "onInstall")
            m_pendingLifecycleEvents.removeIf(
                [&](const auto& event) { return event.pluginId == pluginId; });
        m_pendingLifecycleEvents.append({ pluginId, method, arguments });
    }
    Log::debug("[LuaPluginManager] Enqueued lifecycle: ", pluginId, ".", method, "([",
        arguments.join(", "), "])");
}

bool LuaPluginManager::deliverPendingLifecycle(const std::optional<QString>& pluginId)
{
    QList<PendingLifecycleEvent> events;
    {
        std::scoped_lock lock(m_stateLock);
        auto& pending = m_pendingLifecycleEvents;
        const auto due = std::stable_partition(pending.begin(), pending.end(),
            [&](const auto& event) { return pluginId && event.pluginId != *pluginId; });
        events = QList(due, pending.end());
        pending.erase(due, pending.end());
    }
    for (const auto& event : events)
        callLifecycle(event.pluginId, event.method, event.arguments);
    return !events.isEmpty();
}

void LuaPluginManager::callLifecycle(
    const QString& pluginId, const QString& method, const QStringList& arguments)
{
    if (const auto loaded = environment(pluginId)) {
        loaded->callLifecycleAndWait(method, arguments);
        return;
    }
    Log::debug(
        "[LuaPluginManager] callLifecycle(", method, ") skipped: no environment for ", pluginId);
}

void LuaPluginManager::unloadPluginEnvironment(const QString& pluginId)
{
    // What is entered there from now on would go to an environment that has ended.
    RemoteForms::shared().removeUntouched(pluginId);
    std::shared_ptr<PluginEnvironment> unloaded;
    std::shared_ptr<Load> running;
    std::shared_ptr<LuaPluginAPI> loading;
    const Answer<bool> end;
    {
        std::scoped_lock lock(m_stateLock);
        m_unloading.insert_or_assign(pluginId, end);
        if (const auto load = m_loads.find(pluginId); load != m_loads.end()) {
            running = load->second;
            running->isVoid = true;
            loading = running->api;
            m_loads.erase(load);
            if (loading)
                retire(*loading, pluginId);
        }
        if (const auto live = m_pluginEnvironments.find(pluginId);
            live != m_pluginEnvironments.end()) {
            unloaded = live->second;
            m_pluginEnvironments.erase(live);
            retire(unloaded->api(), pluginId);
        }
    }
    if (running) {
        running->outcome.give(
            Outcome<void>::failure(PluginLoadError(pluginId, PluginLoadError::Changed)));
        if (loading)
            loading->endQuestions();
        if (!running->hasEnded.wait(PluginHostLimits::lifecycle))
            PluginEnvironment::tellThatItRunsOn(running->plugin);
    }
    if (unloaded)
        unloaded->unloadAndWait();
    end.give(true);
    RemoteForms::shared().loadAnew(pluginId);
}

void LuaPluginManager::retire(LuaPluginAPI& api, const QString& pluginId)
{
    api.engine().askToEnd();
    GlobalHotkeys::shared().removeAll(pluginId);
    m_earlier[pluginId] = api.weak_from_this();
}

void LuaPluginManager::awaitUnloading(const QString& pluginId) const
{
    std::unique_lock lock(m_stateLock);
    const auto unloading = m_unloading.find(pluginId);
    if (unloading == m_unloading.end())
        return;
    const auto end = unloading->second;
    lock.unlock();
    end.wait(2 * PluginHostLimits::lifecycle);
}

void LuaPluginManager::lockOutEarlier(const QString& pluginId)
{
    std::unique_lock lock(m_stateLock);
    const auto earlier = m_earlier[pluginId].lock();
    lock.unlock();
    // What the user answers to a last question is still stored.
    if (earlier && !earlier->dialogs()->areOpen())
        earlier->engine().lockOut();
}

void LuaPluginManager::unloadAllPlugins()
{
    m_changes.post(std::nullopt, [this] {
        unloadAllNow();
        Log::info("[LuaPluginManager] All plugins unloaded");
    });
}

void LuaPluginManager::runWithoutPlugins(const std::function<void()>& work)
{
    Outcome<void> outcome;
    m_changes.runForAll([&] {
        unloadAllNow();
        outcome = Outcome<void>::of(work);
    });
    outcome.value();
}

void LuaPluginManager::unloadAllNow()
{
    QSet<QString> ids;
    {
        std::scoped_lock lock(m_stateLock);
        for (const auto& [id, environment] : m_pluginEnvironments)
            ids.insert(id);
        for (const auto& [id, load] : m_loads)
            ids.insert(id);
    }
    for (const auto& id : ids) {
        // What is typed there may belong to a configuration that is being replaced.
        RemoteForms::shared().removeAll(id);
        unloadPluginEnvironment(id);
        WebPages::shared().removeAll(id);
    }
    {
        std::scoped_lock lock(m_stateLock);
        m_loadedPlugins.clear();
        m_residentPluginIds.clear();
        // Also one that was switched off before may still run.
        for (const auto& [id, earlier] : m_earlier)
            ids.insert(id);
    }
    for (const auto& id : ids)
        lockOutEarlier(id);
    IconLoader::clearCache();
}

void LuaPluginManager::forget(const QString& pluginId)
{
    std::scoped_lock lock(m_stateLock);
    m_loadedPlugins.erase(pluginId);
    m_residentPluginIds.remove(pluginId);
}

void LuaPluginManager::handlePluginChanged(
    const QString& action, const std::optional<QString>& pluginId)
{
    static const QSet<QString> singleChanges { PluginNotification::install,
        PluginNotification::update, PluginNotification::uninstall, PluginNotification::enable,
        PluginNotification::disable };
    if (!singleChanges.contains(action))
        reloadAllPluginsAsync();
    else if (pluginId)
        m_changes.post(pluginId, [this, action, id = *pluginId] { applyChange(action, id); });
}

void LuaPluginManager::loadChanged(const Plugin& plugin)
{
    const auto load
        = Outcome<void>::of([&] { checkAndLoad(plugin, std::nullopt, Existing::Replaced); });
    const auto error = errorAs<PluginLoadError>(load.error());
    // The list calls it enabled, and there may never be a click that could tell.
    if (error && error->cause != PluginLoadError::Changed)
        PluginEnvironment::tellThatItFailed(plugin, error->explanation());
    else if (const auto loaded = environment(plugin.id))
        loaded->postTellingOfFailure(PluginEnvironment::Occasion::Change);
}

void LuaPluginManager::tellOfFailedStart(const Plugin& plugin, const std::exception_ptr& error)
{
    const auto loadError = errorAs<PluginLoadError>(error);
    if (loadError && loadError->cause != PluginLoadError::Changed)
        PluginFailures::note(plugin.id, loadError->explanation());
    // Who has refused it a permission doesn't want to read of that at each start.
    if (!loadError || loadError->cause != PluginLoadError::ScriptFailed
        || !PluginConsentManager::shared().refused(plugin.id).isEmpty())
        return;
    std::unique_lock lock(m_stateLock);
    const bool isNew = m_toldFailures.insert(plugin.id).second;
    lock.unlock();
    if (isNew)
        PluginEnvironment::tellThatItFailed(plugin, loadError->explanation());
}

void LuaPluginManager::applyChange(const QString& action, const QString& pluginId)
{
    // Another process may have changed the files.
    PluginConfigCache::shared().invalidate(pluginId);
    IconLoader::clearCache();
    const auto enabledPlugin = [&]() -> std::optional<Plugin> {
        const auto plugin = Plugin::installed(pluginId);
        return plugin && plugin->enabled ? plugin : std::nullopt;
    };
    if (action == PluginNotification::install || action == PluginNotification::enable) {
        const auto plugin = enabledPlugin();
        if (!plugin)
            return;
        const auto before = environment(pluginId);
        loadChanged(*plugin);
        if (action == PluginNotification::install && !deliverPendingLifecycle(pluginId)) {
            // Another process has installed it: its call waits in the host there, which runs
            // nothing.
            const auto now = environment(pluginId);
            if (now && !(before && before->plugin() == now->plugin()))
                callLifecycle(pluginId, "onInstall");
        }
    } else if (action == PluginNotification::update) {
        unloadPluginEnvironment(pluginId);
        forget(pluginId);
        PluginFailures::note(pluginId, std::nullopt);
        if (const auto plugin = enabledPlugin())
            loadChanged(*plugin);
        deliverPendingLifecycle(pluginId);
    } else {
        if (action == PluginNotification::uninstall) {
            const auto live = environment(pluginId);
            const auto plugin = Plugin::installed(pluginId);
            // Installed again since, and loaded already.
            if (live && plugin && plugin->installedAt == live->plugin().installedAt)
                return;
            if (!live || !live->hasBeenToldOfUninstallation())
                callLifecycle(pluginId, "onUninstall");
        }
        // Those of earlier versions, too.
        RemoteForms::shared().removeAll(pluginId);
        unloadPluginEnvironment(pluginId);
        WebPages::shared().removeAll(pluginId);
        forget(pluginId);
        if (action == PluginNotification::uninstall) {
            // The plugin may have saved something while it ended.
            PluginManager::removeDataOfUninstalled(pluginId);
            // Another process may have deleted what the user has allowed it.
            PluginConsentManager::shared().clearCache(pluginId);
        }
    }

    const QHash<QString, const char*> done { { PluginNotification::install, "installed" },
        { PluginNotification::update, "updated" }, { PluginNotification::uninstall, "uninstalled" },
        { PluginNotification::enable, "enabled" }, { PluginNotification::disable, "disabled" } };
    Log::info("[LuaPluginManager] Single plugin ", done.value(action), ": ", pluginId);
}

void LuaPluginManager::reloadAllPluginsAsync()
{
    m_changes.post(std::nullopt, [this] { reloadNow(); });
}

void LuaPluginManager::reloadAllPlugins()
{
    m_changes.runForAll([this] { reloadNow(); });
}

void LuaPluginManager::endRunningLoads()
{
    const auto limit = std::chrono::steady_clock::now() + PluginHostLimits::load;
    std::map<QString, std::shared_ptr<Load>> running;
    {
        std::scoped_lock lock(m_stateLock);
        running = m_loads;
    }
    for (const auto& [id, load] : running) {
        const auto rest = std::chrono::duration_cast<std::chrono::milliseconds>(
            limit - std::chrono::steady_clock::now());
        load->outcome.wait(std::max(rest, std::chrono::milliseconds(0)));
    }
}

bool LuaPluginManager::isUpToDate(
    const PluginEnvironment& environment, const QList<Plugin>& enabled) const
{
    const auto& plugin = environment.plugin();
    return enabled.contains(plugin) && environment.hasCurrentFiles()
        && PluginSignatureVerifier::shared().canLoadPlugin(plugin.installPath);
}

bool LuaPluginManager::isOutdated(const QString& pluginId) const
{
    const auto loaded = environment(pluginId);
    return loaded && !isUpToDate(*loaded, AppDatabase::shared().read(Plugin::allEnabled));
}

void LuaPluginManager::unloadOutdated()
{
    QList<Plugin> enabled;
    try {
        enabled = AppDatabase::shared().read(Plugin::allEnabled);
    } catch (const AppError& error) {
        // The plugins are still there.
        Log::error("[LuaPluginManager] Failed to query plugins from database: ", error);
        return;
    }
    QSet<QString> outdated;
    std::map<QString, std::shared_ptr<PluginEnvironment>> environments;
    {
        std::scoped_lock lock(m_stateLock);
        environments = m_pluginEnvironments;
        for (const auto& [id, load] : m_loads)
            outdated.insert(id);
    }
    for (const auto& [id, environment] : environments) {
        if (!isUpToDate(*environment, enabled))
            outdated.insert(id);
    }
    for (const auto& id : outdated) {
        const auto plugin = std::ranges::find(enabled, id, &Plugin::id);
        const bool isLoadedAgain = plugin != enabled.end()
            && PluginSignatureVerifier::shared().canLoadPlugin(plugin->installPath);
        if (!isLoadedAgain)
            RemoteForms::shared().removeAll(id);
        unloadPluginEnvironment(id);
        if (!isLoadedAgain)
            WebPages::shared().removeAll(id);
        forget(id);
        PluginConfigCache::shared().invalidate(id);
    }
    IconLoader::clearCache();
}

Answer<bool> LuaPluginManager::restartPluginAsync(const QString& pluginId)
{
    return restart(pluginId, environment(pluginId));
}

Answer<bool> LuaPluginManager::restart(
    const QString& pluginId, const std::shared_ptr<PluginEnvironment>& outdated)
{
    const Answer<bool> end;
    m_changes.post(pluginId, [=, this] {
        const auto answer = qScopeGuard([&] { end.give(true); });
        restartNow(pluginId, outdated);
    });
    return end;
}

void LuaPluginManager::restartNow(
    const QString& pluginId, const std::shared_ptr<PluginEnvironment>& outdated)
{
    // Others may have waited for the same.
    if (outdated && outdated != environment(pluginId))
        return;
    unloadPluginEnvironment(pluginId);
    // A click that was quicker goes on.
    ensurePluginLoaded(pluginId);
    if (const auto loaded = environment(pluginId))
        loaded->postTellingOfFailure(PluginEnvironment::Occasion::Start);
}

void LuaPluginManager::restartPluginWhenFree(const QString& pluginId)
{
    const auto loaded = environment(pluginId);
    if (!loaded) {
        restartPluginAsync(pluginId);
        return;
    }
    loaded->api().queue()->post([this, weak = std::weak_ptr(loaded)] {
        if (const auto running = weak.lock())
            running->api().endWithdrawn();
        restartWhenFree(weak, [](LuaPluginAPI&) { return false; });
    });
}

void LuaPluginManager::restartWhenFree(const std::weak_ptr<PluginEnvironment>& weak,
    const std::function<bool(LuaPluginAPI& api)>& hasLeftWork, std::chrono::seconds pause)
{
    const auto asked = weak.lock();
    if (!asked)
        return;
    const bool isDone = !hasLeftWork(asked->api());
    // The main thread knows the windows, and may just be waiting for this queue.
    m_changes.post(asked->plugin().id, [=, this] {
        const auto running = weak.lock();
        if (!running || running != environment(running->plugin().id))
            return;
        if (isDone && !isInUse(*running))
            return restartNow(running->plugin().id, running);
        // It may take hours, or until the program ends.
        constexpr std::chrono::seconds longestPause(10);
        running->api().queue()->postAfter(pause,
            [=, this] { restartWhenFree(weak, hasLeftWork, std::min(2 * pause, longestPause)); });
    });
}

void LuaPluginManager::reloadNow()
{
    bool isFirst = false;
    {
        std::scoped_lock lock(m_stateLock);
        isFirst = !std::exchange(m_hasLoadedAll, true);
    }
    // A click may have started the application, and its handler may be running: the first load
    // takes what is there already.
    if (!isFirst) {
        endRunningLoads();
        unloadOutdated();
    }
    loadEnabledPlugins();
    deliverPendingLifecycle();
}

std::optional<Plugin> LuaPluginManager::loadedPlugin(const QString& pluginId) const
{
    std::scoped_lock lock(m_stateLock);
    const auto entry = m_loadedPlugins.find(pluginId);
    return entry == m_loadedPlugins.end() ? std::nullopt : std::optional(entry->second);
}

QList<Plugin> LuaPluginManager::allLoadedPlugins() const
{
    std::scoped_lock lock(m_stateLock);
    QList<Plugin> plugins;
    for (const auto& [id, plugin] : m_loadedPlugins)
        plugins.append(plugin);
    return plugins;
}

bool LuaPluginManager::isPluginActive(const QString& pluginId) const
{
    std::scoped_lock lock(m_stateLock);
    return m_pluginEnvironments.contains(pluginId) || m_residentPluginIds.contains(pluginId);
}

bool LuaPluginManager::hasEnvironment(const QString& pluginId) const
{
    return environment(pluginId) != nullptr;
}

bool LuaPluginManager::isAtWork(const QString& pluginId) const
{
    const auto loaded = environment(pluginId);
    return loaded && PluginWork::exists(*loaded->api().dialogs());
}

QString LuaPluginManager::lossAtEnd(const QString& pluginId, Successor successor) const
{
    const auto loaded = environment(pluginId);
    const bool isFormAwaited = loaded
        && std::ranges::any_of(loaded->api().dialogs()->open(), &FormDialogController::isFilledIn);
    const bool isFilledIn = RemoteForms::shared().isAnyFilledIn(pluginId);
    if (isFormAwaited || (isFilledIn && successor == Successor::None))
        return localized("在它的表单里填写的内容会丢失。");
    // The form stays open, but what is entered there goes to the old version.
    if (isFilledIn)
        return localized("在它的表单里填写的内容可能不会进入新版本。");
    if (WebPages::shared().isAnyKeptOpen(pluginId))
        return localized("有插件的网页还开着，已经填写的内容会丢失。");
    return isAtWork(pluginId) ? localized("它的工作会停在一半。") : QString();
}
