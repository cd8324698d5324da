/*
 * Sets up the one shared manager, provides the lock and the error type that its other methods use,
 * and carries plugin changes between processes. A change is posted to all processes under this
 * process's name and then to the observers inside; the manager in each other process passes it on
 * to its own observers. Questions about updates go straight to the update checker.
 */
#include "Core/PluginHost/PluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Notifications.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Queues/Clock.h"
#include "Platform/Base/Values/UniqueId.h"

namespace {

/// Tells this process's notifications from those of others.
const QString& processName()
{
    static const auto name = uniqueId();
    return name;
}

}

PluginManager& PluginManager::shared()
{
    // Never deleted, so it can still be used while other static objects are destroyed at exit.
    static auto* plugins = new PluginManager(AppDatabase::shared(), LuaPluginManager::shared(),
        PluginSignatureVerifier::shared(), PluginStoreService::shared(), Clock::system());
    return *plugins;
}

PluginManager::PluginManager(AppDatabase& database, LuaPluginManager& host,
    PluginSignatureVerifier& verifier, PluginStoreService& store, Clock& clock)
    : pluginsDirectory(AppPaths::pluginsDirectory())
    , m_database(database)
    , m_host(host)
    , m_verifier(verifier)
    , m_menus(database)
    , m_updates(*this, store, clock)
{
    const auto passOn = [](const Notification& notification) {
        // A process also hears its own posts, but postPluginChanged has told its observers
        // already, so they would be told twice. If A posts, A skips the message and B passes it
        // on. That goes to B's inner centre only, so nothing is sent round again.
        if (!notification.sender.isEmpty() && notification.sender != processName())
            NotificationCenter::shared().post(notification.name, notification.info);
    };
    DistributedNotificationCenter::shared()
        .observe(Notifications::pluginDidChanged, passOn)
        .disposedBy(m_disposeBag);
}

// The lock lasts as long as the returned object, so callers have to keep it in a variable until
// their changes are done.
FileLock PluginManager::lock() { return FileLock(AppPaths::pluginsDirectory() + ".lock"); }

AppError PluginManager::makeError(const QString& message)
{
    return AppError("PluginManager", 1, message);
}

void PluginManager::postPluginChanged(const QString& action, const std::optional<QString>& pluginId)
{
    const auto contents = PluginChange { action, pluginId }.contents();
    DistributedNotificationCenter::shared().post(
        Notifications::pluginDidChanged, contents, processName());
    NotificationCenter::shared().post(Notifications::pluginDidChanged, contents);
}

void PluginManager::checkForUpdates(bool force, PluginUpdateChecker::ListCompletion completion)
{
    m_updates.checkForUpdates(force, std::move(completion));
}

void PluginManager::checkForUpdate(
    const QString& id, PluginUpdateChecker::EntryCompletion completion)
{
    m_updates.checkForUpdate(id, std::move(completion));
}

std::optional<PluginUpdateInfo> PluginManager::cachedUpdate(const QString& id) const
{
    return m_updates.cachedUpdate(id);
}

void PluginManager::clearUpdateCache() { m_updates.clearUpdateCache(); }
