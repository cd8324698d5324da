#pragma once

#include "Core/PluginHost/PluginStoreModels.h"
#include "Platform/Base/Queues/Outcome.h"

#include <chrono>
#include <functional>
#include <memory>
#include <QList>
#include <QMap>

class Clock;
class PluginManager;
class PluginStoreService;

/// Asks the store for newer versions of the installed plugins, and keeps its answer for an hour.
/// Lives on the main thread.
class PluginUpdateChecker {
public:
    PluginUpdateChecker(const PluginManager& plugins, PluginStoreService& store, Clock& clock);

    using ListCompletion = std::function<void(const Outcome<QList<PluginUpdateInfo>>&)>;
    using EntryCompletion = std::function<void(const Outcome<std::optional<PluginUpdateInfo>>&)>;

    /// The plugins that have a newer version. `force` asks the store in any case.
    void checkForUpdates(bool force, ListCompletion completion);
    /// What the store knows of one plugin, asked now.
    void checkForUpdate(const QString& id, EntryCompletion completion);
    /// From the last answer, however old.
    std::optional<PluginUpdateInfo> cachedUpdate(const QString& id) const;
    void clearUpdateCache();

private:
    static constexpr std::chrono::hours updateCheckInterval { 1 };

    /// An answer may come when the checker has gone.
    struct Cache {
        QMap<QString, PluginUpdateInfo> cachedUpdates;
        std::optional<std::chrono::steady_clock::time_point> lastUpdateCheck;
    };

    const PluginManager& m_plugins;
    PluginStoreService& m_store;
    Clock& m_clock;
    std::shared_ptr<Cache> m_cache = std::make_shared<Cache>();
};
