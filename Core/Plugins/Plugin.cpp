#include "Core/Plugins/Plugin.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginSettings.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <QDateTime>

namespace {

QString noteOfUpdate(const QString& id) { return "plugin.updatedFrom." + id; }

}

Plugin::Plugin(const PluginMetadata& metadata, QString installPath)
    : id(metadata.id)
    , version(metadata.version)
    , installPath(std::move(installPath))
    , installedAt(QDateTime::currentMSecsSinceEpoch() / 1000.0)
{
}

std::optional<PluginMetadata> Plugin::metadata() const
{
    try {
        return PluginMetadata::loadFromDirectory(installPath);
    } catch (const AppError&) {
        return std::nullopt;
    }
}

QString Plugin::localizedName() const
{
    const auto config = PluginConfigCache::shared().config(id);
    // Not in the database, as while it is being installed.
    const auto manifest = config ? std::optional(config->metadata) : metadata();
    const auto name = manifest ? manifest->name : id;
    if (!name.contains("{{"))
        return PlainText::name(name);
    const auto texts
        = config && config->localization ? *config->localization : PluginLocalization(installPath);
    return texts.isEmpty() ? id : PlainText::name(texts.interpolate(name));
}

PluginSettings Plugin::settings() const { return PluginSettings(id); }

std::optional<Plugin> Plugin::installed(const QString& id)
{
    try {
        return AppDatabase::shared().read(
            [&](SQLite::Database& database) { return find(database, id); });
    } catch (const AppError&) {
        return std::nullopt;
    }
}

std::optional<Plugin> Plugin::find(SQLite::Database& database, const QString& id)
{
    auto row = Sql::statement(database, "SELECT * FROM plugins WHERE id = ?", id);
    return row.executeStep() ? std::optional(fromRow(row)) : std::nullopt;
}

QList<Plugin> Plugin::all(SQLite::Database& database)
{
    return Sql::records<Plugin>(SQLite::Statement(database, "SELECT * FROM plugins"));
}

QList<Plugin> Plugin::allEnabled(SQLite::Database& database)
{
    return Sql::records<Plugin>(
        SQLite::Statement(database, "SELECT * FROM plugins WHERE enabled = 1"));
}

void Plugin::insert(SQLite::Database& database) const
{
    Sql::execute(database,
        "INSERT INTO plugins (id, version, install_path, enabled, installed_at, updated_at)"
        " VALUES (?, ?, ?, ?, ?, ?)",
        id, version, installPath, enabled, installedAt, updatedAt);
}

bool Plugin::update(SQLite::Database& database) const
{
    return Sql::execute(database,
               "UPDATE plugins SET version = ?, install_path = ?, enabled = ?, installed_at = ?,"
               " updated_at = ? WHERE id = ?",
               version, installPath, enabled, installedAt, updatedAt, id)
        > 0;
}

void Plugin::setEnabled(SQLite::Database& database, const QString& id, bool enabled)
{
    Sql::execute(database, "UPDATE plugins SET enabled = ? WHERE id = ?", enabled, id);
}

void Plugin::remove(SQLite::Database& database, const QString& id)
{
    Sql::execute(database, "DELETE FROM plugins WHERE id = ?", id);
    Sql::execute(database, "DELETE FROM preferences WHERE key = ?", noteOfUpdate(id));
}

void Plugin::noteUpdate(SQLite::Database& database, const QString& id, const QString& oldVersion)
{
    // After several updates the first of the old versions counts.
    Sql::execute(database, "INSERT OR IGNORE INTO preferences (key, value) VALUES (?, ?)",
        noteOfUpdate(id), oldVersion);
}

std::optional<QString> Plugin::notedUpdate(const QString& id)
{
    try {
        return AppDatabase::shared().read([&](SQLite::Database& database) {
            return Sql::firstValue<QString>(Sql::statement(
                database, "SELECT value FROM preferences WHERE key = ?", noteOfUpdate(id)));
        });
    } catch (const AppError&) {
        return std::nullopt;
    }
}

void Plugin::forgetUpdate(const QString& id, const QString& version)
{
    try {
        AppDatabase::shared().write([&](SQLite::Database& database) {
            Sql::execute(database, "DELETE FROM preferences WHERE key = ?", noteOfUpdate(id));
            const auto installed = find(database, id);
            if (installed && installed->version != version)
                noteUpdate(database, id, version);
        });
    } catch (const AppError& error) {
        Log::error("[PluginManager] ", id, " will hear of its update again: ", error);
    }
}

Plugin Plugin::fromRow(SQLite::Statement& statement)
{
    Plugin plugin;
    plugin.id = Sql::value<QString>(statement, "id");
    plugin.version = Sql::value<QString>(statement, "version");
    plugin.installPath = Sql::value<QString>(statement, "install_path");
    plugin.enabled = Sql::value<bool>(statement, "enabled");
    plugin.installedAt = Sql::value<double>(statement, "installed_at");
    plugin.updatedAt = Sql::value<std::optional<double>>(statement, "updated_at");
    return plugin;
}
