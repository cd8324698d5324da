#pragma once

#include <optional>
#include <QString>

/// What the user has allowed each plugin, and refused it.
class PluginConsentManager {
public:
    static PluginConsentManager& shared();

    /// Nothing when the user hasn't been asked.
    std::optional<bool> consent(const QString& pluginId, const QString& permission);
    void setConsent(const QString& pluginId, const QString& permission, bool allowed);
};
