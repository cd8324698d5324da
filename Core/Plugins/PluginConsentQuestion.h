#pragma once

#include <QString>

class Plugin;

/// Asks the user whether the plugin may use a permission, and stores the answer for good. From any
/// thread; there is no time limit.
bool askForPluginConsent(const Plugin& plugin, const QString& permission);
