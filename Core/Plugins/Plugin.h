#pragma once

#include <optional>
#include <QList>
#include <QString>

namespace SQLite {
class Database;
class Statement;
}
class PluginSettings;
struct PluginMetadata;

/// An installed plugin: a row of the table `plugins`. All else is read from its folder.
/// `Core/Data`, which lies below, reads single columns for itself.
class Plugin {
public:
    Plugin() = default;
    /// Freshly installed and enabled; not stored yet.
    Plugin(const PluginMetadata& metadata, QString installPath);

    QString id;
    QString version;
    QString installPath;
    bool enabled = true;
    /// Seconds since 1970, with their fraction.
    double installedAt = 0;
    std::optional<double> updatedAt;

    bool operator==(const Plugin&) const = default;

    /// The manifest as it is now; nothing when it can't be used.
    std::optional<PluginMetadata> metadata() const;
    /// The name in the user's language; the id when the manifest can't be used.
    QString localizedName() const;
    PluginSettings settings() const;

    /// From the shared database; nothing on any failure.
    static std::optional<Plugin> installed(const QString& id);

    static std::optional<Plugin> find(SQLite::Database& database, const QString& id);
    static QList<Plugin> all(SQLite::Database& database);
    static QList<Plugin> allEnabled(SQLite::Database& database);
    void insert(SQLite::Database& database) const;
    /// Writes every field; false when there is no such row.
    bool update(SQLite::Database& database) const;
    static void setEnabled(SQLite::Database& database, const QString& id, bool enabled);
    static void remove(SQLite::Database& database, const QString& id);

    // An update that the plugin hasn't heard of, say while it is switched off, or that it couldn't
    // finish. What it has stored is still that of the old version.
    static void noteUpdate(
        SQLite::Database& database, const QString& id, const QString& oldVersion);
    /// The old version.
    static std::optional<QString> notedUpdate(const QString& id);
    /// This version has heard of it. One that has been installed meanwhile hasn't.
    static void forgetUpdate(const QString& id, const QString& version);

    static Plugin fromRow(SQLite::Statement& statement);
};
