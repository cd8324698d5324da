#pragma once

#include <functional>
#include <optional>
#include <QString>

class Plugin;

/// Asks the user whether the plugin may use a permission, and stores the answer for good. From any
/// thread but the main one; there is no time limit. Whoever asks the same meanwhile gets the same
/// answer. Nothing is answered when `isGone` says that nobody needs it any more; the question goes
/// with the last who waits for it.
std::optional<bool> askForPluginConsent(
    const Plugin& plugin, const QString& permission, const std::function<bool()>& isGone);

/// For a question that has got lost behind other windows. False when the plugin has none open.
bool bringPluginConsentToFront(const QString& pluginId);
