#pragma once

#include <optional>
#include <QString>

struct PluginMetadata;

/// An installed plugin: a row of the table `plugins`. All else is read from its folder.
class Plugin {
public:
    Plugin() = default;
    /// Freshly installed and enabled.
    Plugin(const PluginMetadata& metadata, QString installPath);

    QString id;
    QString version;
    QString installPath;
    bool enabled = true;
    /// Seconds since 1970, with their fraction.
    double installedAt = 0;
    std::optional<double> updatedAt;

    /// The manifest as it is now; nothing when it can't be read.
    std::optional<PluginMetadata> metadata() const;
    /// The name in the user's language.
    QString localizedName() const;
};
