#pragma once

#include <optional>
#include <QList>
#include <QSet>
#include <QStringList>

/// How much a permission can do; the numbers are those of stored data.
enum class PluginPermissionLevel { Safe = 0, Standard = 10, Sensitive = 20, Dangerous = 30 };

/// What a plugin can ask for.
struct PluginPermissionDef {
    QString name;
    PluginPermissionLevel level;
    /// The module it opens; empty when it opens single functions of another one.
    QString modulePath;

    QString localizedName() const;
    QString localizedDescription() const;
};

/// All permissions, in a fixed order. Look-ups answer the first that fits.
class PluginPermissionRegistry {
public:
    static const QList<PluginPermissionDef>& all();
    static std::optional<PluginPermissionDef> permissionNamed(const QString& name);
    static std::optional<PluginPermissionDef> permissionForModule(const QString& path);
    /// What a plugin asks for with these names: "*" stands for all, an unknown one for nothing.
    static QList<PluginPermissionDef> declared(const std::optional<QStringList>& names);
    /// The modules that stay closed for a plugin that declares these names.
    static QSet<QString> restrictedModules(const std::optional<QStringList>& names);
    static PluginPermissionLevel highestLevel(const std::optional<QStringList>& names);
};
