#pragma once

#include "Platform/Base/Queues/Rx.h"

#include <QHash>
#include <QString>

/// Why plugins don't work, in words for the user. A notification of it is soon gone.
class PluginFailures {
public:
    /// By the plugins' ids. On the main thread.
    static RxState<QHash<QString, QString>>& shared();
    /// Of the plugin's latest loading; nothing when that went well. From any thread.
    static void note(const QString& pluginId, const std::optional<QString>& explanation);
};
