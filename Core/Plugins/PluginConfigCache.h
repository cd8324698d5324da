#pragma once

#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Values/ReadCache.h"

class Plugin;

/// The settings form that a manifest describes.
struct PluginSettingsSchema {
    std::optional<QString> title;
    /// Dictionaries, each one field of the form.
    std::optional<Value::List> fields;
    /// The whole description, as it stands in the manifest.
    Value rawDict;
};

/// What an installed plugin declares.
struct PluginConfig {
    PluginMetadata metadata;
    std::optional<PluginSettingsSchema> settingsSchema;
    /// Dictionaries with their placeholders.
    std::optional<Value::List> rawMenus;
    /// None when the plugin brings no translations.
    std::shared_ptr<const PluginLocalization> localization;
    QString installPath;
    /// For each setting that people choose from a list: what its options are called in the
    /// plugin's other languages, and their texts in the present one.
    QHash<QString, QHash<QString, QString>> translatedChoices;

    /// Fills the placeholders of a text from the manifest.
    QString localized(const QString& text) const;
    /// The names of the settings that people type as dots.
    QStringList secretSettings() const;
    /// The names of those for which people pick a file or folder.
    QStringList pathSettings() const;

private:
    QStringList settingsOfTypes(const QStringList& types) const;
};

/// Keeps the manifests of installed plugins, so that lists and menus needn't read them each time.
/// From any thread. Whoever changes a plugin's files drops its entry.
class PluginConfigCache {
public:
    static PluginConfigCache& shared();

    PluginConfigCache();

    std::optional<PluginConfig> config(const QString& pluginId);
    void preload(const QList<Plugin>& plugins);
    void invalidate(const QString& pluginId);
    void invalidateAll();

    /// Has the plugin a settings form?
    bool hasSettings(const QString& pluginId);
    /// The description of the form in the user's language.
    std::optional<Value> localizedSettingsConfig(const QString& pluginId);

private:
    ReadCache<QString, PluginConfig> m_configs;
};
