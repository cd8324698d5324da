/*
 * Reads the template library from the database and changes it. Each fetching method hands its
 * query to readOr, together with an empty result and the text for the log. Lists are sorted by id
 * in the last place, so templates with equal sort_order keep a steady order. Replacing a plugin's
 * templates works inside a transaction of the caller, while removing one starts its own write.
 */
#include "Core/Data/MenuTemplateManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Log.h"

MenuTemplateManager& MenuTemplateManager::shared()
{
    // Never deleted, so it stays usable for code that still runs while the program ends.
    static auto* templates = new MenuTemplateManager(AppDatabase::shared());
    return *templates;
}

MenuTemplateManager::MenuTemplateManager(AppDatabase& database)
    : m_database(database)
{
}

MenuTemplateManager::Templates MenuTemplateManager::fetchAll() const
{
    return m_database.readOr(
        {}, "[MenuTemplateManager] Failed to fetch all templates", [](SQLite::Database& database) {
            // Templates without a category come first, as SQLite sorts NULL before texts.
            return Sql::records<MenuTemplate>(SQLite::Statement(
                database, "SELECT * FROM menu_templates ORDER BY category, sort_order, id"));
        });
}

std::shared_ptr<MenuTemplate> MenuTemplateManager::fetch(qint64 id) const
{
    return m_database.readOr({},
        "[MenuTemplateManager] Failed to fetch template " + QString::number(id),
        [&](SQLite::Database& database) {
            return Sql::first<MenuTemplate>(
                Sql::statement(database, "SELECT * FROM menu_templates WHERE id = ?", id));
        });
}

MenuTemplateManager::Templates MenuTemplateManager::fetch(const QString& category) const
{
    return m_database.readOr({},
        "[MenuTemplateManager] Failed to fetch templates of category '" + category + '\'',
        [&](SQLite::Database& database) {
            // Templates without a category are never found here, because "=" doesn't match NULL.
            return Sql::records<MenuTemplate>(Sql::statement(database,
                "SELECT * FROM menu_templates WHERE category = ? ORDER BY sort_order, id",
                category));
        });
}

MenuTemplateManager::Templates MenuTemplateManager::fetchPlugin(const QString& pluginId) const
{
    return m_database.readOr({},
        "[MenuTemplateManager] Failed to fetch plugin templates for '" + pluginId + '\'',
        [&](SQLite::Database& database) {
            return Sql::records<MenuTemplate>(Sql::statement(database,
                "SELECT * FROM menu_templates WHERE plugin_id = ? ORDER BY sort_order, id",
                pluginId));
        });
}

// Each given template needs a pluginMenuId, by which it is matched with its earlier row. Say the
// plugin had "a" with id 7 and "b" with id 8 and now brings "b" and "c": "b" keeps 8, "c" comes in
// as new and "a" is gone.
void MenuTemplateManager::replacePluginTemplates(
    SQLite::Database& database, const QString& pluginId, const Templates& templates)
{
    QHash<QString, std::shared_ptr<MenuTemplate>> earlier;
    for (const auto& menuTemplate : Sql::records<MenuTemplate>(Sql::statement(
             database, "SELECT * FROM menu_templates WHERE plugin_id = ?", pluginId)))
        earlier.insert(menuTemplate->pluginMenuId.value_or(QString()), menuTemplate);
    // Comes after the reading, which needs the old rows, and before the inserts, whose reused ids
    // would collide with them.
    Sql::execute(database, "DELETE FROM menu_templates WHERE plugin_id = ?", pluginId);
    for (const auto& menuTemplate : templates) {
        // Taken out, not just looked up: a second template with the same pluginMenuId would
        // otherwise get the same id, and its insert would fail.
        if (const auto known = earlier.take(*menuTemplate->pluginMenuId)) {
            menuTemplate->id = known->id;
            // Backups of the same menus would differ by them.
            menuTemplate->createdAt = known->createdAt;
            menuTemplate->updatedAt = known->updatedAt;
        }
        // The objects are shared with the caller, who finds the stored ids and times in them
        // afterwards.
        menuTemplate->insert(database);
    }
}

void MenuTemplateManager::remove(qint64 id)
{
    m_database.write([&](SQLite::Database& database) {
        Sql::execute(database, "DELETE FROM menu_templates WHERE id = ?", id);
    });
    Log::info("[MenuTemplateManager] Deleted template: id=", id);
}
