#pragma once

#include <optional>
#include <QString>

/// What the store knows of a newer version of an installed plugin.
struct PluginUpdateInfo {
    QString pluginId;
    QString currentVersion;
    QString latestVersion;
    /// Absolute, or relative to the store.
    QString downloadURL;
    std::optional<QString> changelog = {};
    std::optional<qint64> fileSize = {};
    std::optional<double> updatedAt = {};

    bool operator==(const PluginUpdateInfo&) const = default;

    /// The store also lists plugins that are up to date.
    bool hasUpdate() const;
};
