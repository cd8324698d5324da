#pragma once

class Plugin;
class QWidget;

/// The form with the settings that a plugin's manifest describes.
class PluginSettingsWindow {
public:
    /// Brings an open form of that plugin forward. Failures are told over the owner.
    static void show(const Plugin& plugin, QWidget* owner);
};
