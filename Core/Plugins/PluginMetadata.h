#pragma once

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/Value.h"

/// Why a manifest can't be used.
class PluginMetadataError : public AppError {
public:
    enum Reason { UnsupportedManifestVersion, InvalidManifest };

    static PluginMetadataError unsupportedManifestVersion(const QString& pluginId, qint64 version);
    /// The key is missing or has a value of another type.
    static PluginMetadataError invalidManifest(const QString& key);

    Reason reason;

private:
    PluginMetadataError(Reason reason, const QString& text);
};

/// The manifest of a plugin, the file `plugin.json` in its folder.
struct PluginMetadata {
    QString id;
    /// May hold placeholders such as `{{name}}`, see PluginLocalization.
    QString name;
    QString version;
    std::optional<QString> author = {};
    std::optional<QString> description = {};
    /// See `mainScript()`.
    std::optional<QString> main = {};
    std::optional<QString> icon = {};
    /// The language to fall back to.
    std::optional<QString> locale = {};
    std::optional<QString> homepage = {};
    /// What the plugin asks for; "*" is everything.
    std::optional<QStringList> permissions = {};
    /// "resident" plugins have their entries in the tray menu only.
    std::optional<QString> type = {};
    std::optional<QString> category = {};
    std::optional<qint64> manifestVersion = {};
    std::optional<QString> minEngineVersion = {};
    std::optional<bool> isPrivate = {};

    bool operator==(const PluginMetadata&) const = default;

    QString mainScript() const { return main.value_or("main.lua"); }

    /// Strict: a missing id, name or version, or any key of another type, is a failure.
    static PluginMetadata fromManifest(const Value& manifest);
    /// Also refuses a manifest for a later version of this application.
    static PluginMetadata loadFromFile(const QString& path);
    static PluginMetadata loadFromDirectory(const QString& folder);

    /// Ids are runs of letters and digits, joined by single dots and hyphens, with a dot at least.
    static bool isValidId(const QString& id);
};
