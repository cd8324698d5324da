#pragma once

#include "Core/Data/MenuTemplate.h"
#include "Core/Data/Sql.h"

/// The columns of the records, each with its field: the one list that reading and writing use.
namespace MenuRecordColumns {

/// Calls `visit(columnName, field)` for all columns but the id.
template <class Record, class Visit> void forEachShared(Record& record, Visit&& visit)
{
    visit("title", record.title);
    visit("builtin", record.builtin);
    visit("icon_type", record.iconType);
    visit("icon_path", record.iconPath);
    visit("target_path", record.targetPath);
    visit("script_type", record.scriptType);
    visit("script_content", record.scriptContent);
    visit("script_env_path", record.scriptEnvPath);
    visit("open_type", record.openType);
    visit("plugin_menu_id", record.pluginMenuId);
    visit("dynamic", record.isDynamic);
    visit("action_target", record.actionTarget);
    visit("primary_menu", record.primaryMenu);
    visit("show_icon", record.showIcon);
    visit("sound_name", record.soundPath);
    visit("shortcut_key", record.shortcutKey);
    visit("sort_order", record.sortOrder);
    visit("parent_menu_id", record.parentMenuId);
    visit("show_on_files", record.showOnFiles);
    visit("file_match_type", record.fileMatchType);
    visit("file_match_patterns", record.fileMatchPatterns);
    visit("file_executable_only", record.fileExecutableOnly);
    visit("min_files", record.minFiles);
    visit("max_files", record.maxFiles);
    visit("show_on_folders", record.showOnFolders);
    visit("folder_match_type", record.folderMatchType);
    visit("folder_match_patterns", record.folderMatchPatterns);
    visit("min_folders", record.minFolders);
    visit("max_folders", record.maxFolders);
    visit("show_in_context_menu", record.showInContextMenu);
    visit("show_in_status_bar", record.showInStatusBar);
    visit("exec_privilege", record.execPrivilege);
    visit("require_confirm", record.requireConfirm);
    visit("notify_type", record.notifyType);
    visit("play_sound", record.playSound);
    visit("open_after_create", record.openAfterCreate);
    visit("file_extension", record.fileExtension);
    visit("action_type", record.actionType);
    visit("description", record.description);
    visit("plugin_id", record.pluginId);
    visit("created_at", record.createdAt);
    visit("updated_at", record.updatedAt);
}

template <class Item, class Visit>
requires std::same_as<std::remove_const_t<Item>, MenuItem>
void forEach(Item& item, Visit&& visit)
{
    forEachShared(item, visit);
    visit("menu_location", item.menuLocation);
    visit("enabled", item.enabled);
    visit("open_each_separately", item.openEachSeparately);
    visit("reveal_after_action", item.revealAfterAction);
    visit("template_id", item.templateId);
}

template <class Template, class Visit>
requires std::same_as<std::remove_const_t<Template>, MenuTemplate>
void forEach(Template& menuTemplate, Visit&& visit)
{
    forEachShared(menuTemplate, visit);
    visit("category", menuTemplate.category);
    visit("identifier", menuTemplate.identifier);
}

template <class Record>
void insert(SQLite::Database& database, const std::string& table, Record& record)
{
    std::string columns = "id";
    std::string places = "?";
    forEach(record, [&](const char* column, const auto&) {
        columns.append(", ").append(column);
        places.append(", ?");
    });
    SQLite::Statement statement(
        database, "INSERT INTO " + table + " (" + columns + ") VALUES (" + places + ")");
    int index = 0;
    Sql::bind(statement, ++index, record.id);
    forEach(record, [&](const char*, const auto& field) { Sql::bind(statement, ++index, field); });
    statement.exec();
    record.id = database.getLastInsertRowid();
}

template <class Record>
bool update(SQLite::Database& database, const std::string& table, const Record& record)
{
    std::string assignments;
    forEach(record, [&](const char* column, const auto&) {
        assignments.append(assignments.empty() ? "" : ", ").append(column).append(" = ?");
    });
    SQLite::Statement statement(
        database, "UPDATE " + table + " SET " + assignments + " WHERE id = ?");
    int index = 0;
    forEach(record, [&](const char*, const auto& field) { Sql::bind(statement, ++index, field); });
    Sql::bind(statement, ++index, record.id);
    return statement.exec() > 0;
}

template <class Record> void read(SQLite::Statement& statement, Record& record)
{
    Sql::read(statement.getColumn("id"), record.id);
    forEach(record,
        [&](const char* column, auto& field) { Sql::read(statement.getColumn(column), field); });
}

}
