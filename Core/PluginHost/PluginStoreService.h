#pragma once

#include "Core/PluginHost/PluginStoreModels.h"
#include "Platform/Base/Queues/Outcome.h"

#include <functional>
#include <QList>

class Plugin;

/// The online store for plugins.
class PluginStoreService {
public:
    static PluginStoreService& shared();
    virtual ~PluginStoreService() = default;

    using UpdatesCompletion = std::function<void(const Outcome<QList<PluginUpdateInfo>>&)>;
    /// What the store knows of these plugins. Completes once: on the main queue, or at once when
    /// the store can't be asked.
    virtual void checkUpdates(
        const QList<Plugin>& installedPlugins, const UpdatesCompletion& completion);
};
