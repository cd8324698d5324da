/*
 * Ties each column of menu items and templates to the field that holds it, and builds the SQL for
 * inserting, updating and reading a row from these pairs. Inserting and updating walk the list
 * twice, once for the text of the statement and once for the values, so both walks have to give
 * the same order. Reading goes by column name, so the order of the columns in the table doesn't
 * matter there. The id stays out of the lists because it is the key of the row and is handled
 * apart.
 */
#pragma once

#include "Core/Data/MenuTemplate.h"
#include "Core/Data/Sql.h"

/// The columns of the records, each with its field: the one list that reading and writing use.
namespace MenuRecordColumns {

// A column listed here has to exist in both tables, since items and templates both pass through.
// The fields differ in type, so `visit` must accept a pointer to any of them.
template <class Visit> void forEachShared(Visit&& visit)
{
    visit("title", &MenuRecord::title);
    visit("builtin", &MenuRecord::builtin);
    visit("icon_type", &MenuRecord::iconType);
    visit("icon_path", &MenuRecord::iconPath);
    visit("target_path", &MenuRecord::targetPath);
    visit("script_type", &MenuRecord::scriptType);
    visit("script_content", &MenuRecord::scriptContent);
    visit("script_env_path", &MenuRecord::scriptEnvPath);
    visit("open_type", &MenuRecord::openType);
    visit("plugin_menu_id", &MenuRecord::pluginMenuId);
    visit("dynamic", &MenuRecord::isDynamic);
    visit("action_target", &MenuRecord::actionTarget);
    visit("primary_menu", &MenuRecord::primaryMenu);
    visit("show_icon", &MenuRecord::showIcon);
    // The names of column and field differ here; the SQL knows only the column's.
    visit("sound_name", &MenuRecord::soundPath);
    visit("shortcut_key", &MenuRecord::shortcutKey);
    visit("sort_order", &MenuRecord::sortOrder);
    visit("parent_menu_id", &MenuRecord::parentMenuId);
    visit("show_on_files", &MenuRecord::showOnFiles);
    visit("file_match_type", &MenuRecord::fileMatchType);
    visit("file_match_patterns", &MenuRecord::fileMatchPatterns);
    visit("file_executable_only", &MenuRecord::fileExecutableOnly);
    visit("min_files", &MenuRecord::minFiles);
    visit("max_files", &MenuRecord::maxFiles);
    visit("show_on_folders", &MenuRecord::showOnFolders);
    visit("folder_match_type", &MenuRecord::folderMatchType);
    visit("folder_match_patterns", &MenuRecord::folderMatchPatterns);
    visit("min_folders", &MenuRecord::minFolders);
    visit("max_folders", &MenuRecord::maxFolders);
    visit("show_in_context_menu", &MenuRecord::showInContextMenu);
    visit("show_in_status_bar", &MenuRecord::showInStatusBar);
    visit("exec_privilege", &MenuRecord::execPrivilege);
    visit("require_confirm", &MenuRecord::requireConfirm);
    visit("notify_type", &MenuRecord::notifyType);
    visit("play_sound", &MenuRecord::playSound);
    visit("open_after_create", &MenuRecord::openAfterCreate);
    visit("file_extension", &MenuRecord::fileExtension);
    visit("action_type", &MenuRecord::actionType);
    visit("description", &MenuRecord::description);
    visit("plugin_id", &MenuRecord::pluginId);
    visit("created_at", &MenuRecord::createdAt);
    visit("updated_at", &MenuRecord::updatedAt);
}

/// Calls `visit(columnName, field)` for all columns but the id; a field is a pointer to member.
template <std::same_as<MenuItem> Record, class Visit> void forEach(Visit&& visit)
{
    // Passed on as an lvalue, because it is called again below.
    forEachShared(visit);
    visit("menu_location", &MenuItem::menuLocation);
    visit("enabled", &MenuItem::enabled);
    visit("open_each_separately", &MenuItem::openEachSeparately);
    visit("reveal_after_action", &MenuItem::revealAfterAction);
    visit("template_id", &MenuItem::templateId);
}

// The constraint picks the overload by the record's type, so a template never meets the columns
// that only items have.
template <std::same_as<MenuTemplate> Record, class Visit> void forEach(Visit&& visit)
{
    forEachShared(visit);
    visit("category", &MenuTemplate::category);
    visit("identifier", &MenuTemplate::identifier);
}

// Names of tables and columns can't be bound like values, so they become part of the text.
template <class Record>
void insert(SQLite::Database& database, const std::string& table, Record& record)
{
    // With only title and builtin listed, the text would end in "(id, title, builtin) VALUES (?,
    // ?, ?)".
    std::string columns = "id";
    std::string places = "?";
    forEach<Record>([&](const char* column, auto) {
        columns.append(", ").append(column);
        places.append(", ?");
    });
    SQLite::Statement statement(
        database, "INSERT INTO " + table + " (" + columns + ") VALUES (" + places + ")");
    // SQLite counts parameters from 1, hence the increment before each use.
    int index = 0;
    // An id that is already set is written too; that is how a replaced plugin template keeps its
    // old one.
    Sql::bind(statement, ++index, record.id);
    forEach<Record>([&](const char*, auto field) { Sql::bind(statement, ++index, record.*field); });
    statement.exec();
    // Must directly follow the insert, as another one on this connection would change the answer.
    record.id = database.getLastInsertRowid();
}

template <class Record>
bool update(SQLite::Database& database, const std::string& table, const Record& record)
{
    std::string assignments;
    forEach<Record>([&](const char* column, auto) {
        // The separator goes before every assignment but the first: "title = ?, builtin = ?".
        assignments.append(assignments.empty() ? "" : ", ").append(column).append(" = ?");
    });
    SQLite::Statement statement(
        database, "UPDATE " + table + " SET " + assignments + " WHERE id = ?");
    int index = 0;
    forEach<Record>([&](const char*, auto field) { Sql::bind(statement, ++index, record.*field); });
    // Bound last, because its placeholder stands behind all the assignments.
    Sql::bind(statement, ++index, record.id);
    // SQLite counts a matched row even if its values stay the same, so false means that the id
    // wasn't found.
    return statement.exec() > 0;
}

// The statement must stand on a row and have selected every listed column, since asking for a
// missing name throws.
template <class Record> void read(SQLite::Statement& statement, Record& record)
{
    Sql::read(statement.getColumn("id"), record.id);
    forEach<Record>([&](const char* column, auto field) {
        Sql::read(statement.getColumn(column), record.*field);
    });
}

}
