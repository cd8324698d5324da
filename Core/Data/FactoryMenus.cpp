#include "Core/Data/FactoryMenus.h"

#include "Core/Data/FactoryTemplates.h"
#include "Core/Data/Sql.h"
#include "Core/Data/StoredTexts.h"
#include "Platform/Base/Files/FoldersInReach.h"
#include "Platform/Base/Files/StandardFolders.h"

namespace {

/// One more than the largest place below this parent.
int nextPlace(SQLite::Database& database, const QString& location, std::optional<qint64> parentId)
{
    auto statement = Sql::statement(database,
        "SELECT ifnull(max(sort_order), -1) + 1 FROM menu_items "
        "WHERE menu_location = ? AND parent_menu_id IS ?",
        location, parentId);
    statement.executeStep();
    return Sql::value<int>(statement, 0);
}

/// A submenu after the last top-level item; answers its id.
qint64 appendSubmenu(
    SQLite::Database& database, const QString& location, const QString& title, MenuGroup group)
{
    MenuItem submenu(title, ActionType::submenu, location, true, true,
        nextPlace(database, location, std::nullopt));
    submenu.iconType = IconType::builtin;
    submenu.iconPath = iconName(group);
    submenu.insert(database);
    return *submenu.id;
}

/// Those that templates lead to, without what the user doesn't have.
QStringList foldersOfTemplates(SQLite::Database& database)
{
    QStringList folders;
    SQLite::Statement rows(database,
        "SELECT DISTINCT target_path FROM menu_templates WHERE builtin = 1 AND target_path != ''");
    while (rows.executeStep())
        folders.append(expandingTilde(Sql::value<QString>(rows, 0)));
    const auto missing = missingFolders(folders);
    folders.removeIf([&](const QString& folder) { return missing.contains(folder); });
    return folders;
}

bool leadsToOwnFolder(const MenuTemplate& menuTemplate, const QStringList& folders)
{
    const auto target = menuTemplate.targetPath.value_or(QString());
    // The home folder stands for a standard folder that the user doesn't have.
    return folders.contains(expandingTilde(target))
        && (target != "~" || menuTemplate.identifier == "open_folder.home");
}

bool isPlaced(const MenuTemplate& menuTemplate, MenuGroup group, const QStringList& folders,
    const AppDatabase::OpenWithAvailable& openWithAvailable)
{
    switch (group) {
    case MenuGroup::folders:
    case MenuGroup::copyTo:
    case MenuGroup::moveTo: return leadsToOwnFolder(menuTemplate, folders);
    case MenuGroup::openWith: return openWithAvailable(menuTemplate);
    case MenuGroup::customScripts: return menuTemplate.primaryMenu;
    default: return true;
    }
}

void buildGroup(SQLite::Database& database, const QString& location, MenuGroup group,
    const QStringList& folders, const AppDatabase::OpenWithAvailable& openWithAvailable)
{
    auto templates = Sql::records<MenuTemplate>(Sql::statement(database,
        "SELECT * FROM menu_templates WHERE builtin = 1 AND category = ? ORDER BY sort_order, id",
        rawValue(group)));
    templates.removeIf([&](const auto& menuTemplate) {
        const bool isForLocation = location == MenuLocation::context
            ? menuTemplate->showInContextMenu
            : menuTemplate->showInStatusBar;
        return !isForLocation || !isPlaced(*menuTemplate, group, folders, openWithAvailable);
    });
    if (templates.isEmpty())
        return;

    const auto submenuId = appendSubmenu(database, location, storedTitle(group), group);
    for (int place = 0; place < templates.size(); ++place) {
        auto item = templates[place]->makeMenuItem();
        item.menuLocation = location;
        item.builtin = true;
        item.parentMenuId = submenuId;
        item.sortOrder = place;
        item.insert(database);
    }
}

void build(SQLite::Database& database, const AppDatabase::OpenWithAvailable& openWithAvailable)
{
    FactoryMenus::updateStandardFolders(database);
    const auto folders = foldersOfTemplates(database);
    for (const auto& location : { MenuLocation::context, MenuLocation::statusBar }) {
        for (const auto group : allMenuGroups) {
            if (group != MenuGroup::plugins)
                buildGroup(database, location, group, folders, openWithAvailable);
        }
    }

    QList<std::pair<QString, bool>> plugins;
    SQLite::Statement rows(database, "SELECT id, enabled FROM plugins ORDER BY rowid");
    while (rows.executeStep())
        plugins.append({ Sql::value<QString>(rows, 0), Sql::value<bool>(rows, 1) });
    for (const auto& [pluginId, enabled] : plugins)
        FactoryMenus::createPluginItems(database, pluginId, enabled);
}

/// The submenu that holds the items of all plugins, wherever the user has moved it. Its icon or its
/// title tells it, as users change either.
qint64 pluginsSubmenu(SQLite::Database& database)
{
    auto existing = Sql::statement(database,
        "SELECT id FROM menu_items WHERE menu_location = ? AND action_type = ? "
        "AND (icon_type = ? AND icon_path = ? OR title = ?) "
        "ORDER BY parent_menu_id IS NOT NULL, sort_order, id",
        MenuLocation::context, ActionType::submenu, IconType::builtin,
        iconName(MenuGroup::plugins), storedTitle(MenuGroup::plugins));
    if (existing.executeStep())
        return Sql::value<qint64>(existing, 0);
    return appendSubmenu(
        database, MenuLocation::context, storedTitle(MenuGroup::plugins), MenuGroup::plugins);
}

/// Whether items lead to this folder or into it.
bool isInUse(SQLite::Database& database, const QString& folder)
{
    return folder != "~"
        && Sql::firstValue<int>(Sql::statement(database,
            "SELECT 1 FROM menu_items WHERE instr(target_path || '/', ? || '/') = 1", folder));
}

/// With what users have put into such a folder, on a computer with another language.
void followStandardFolder(SQLite::Database& database, const QString& old, const QString& place)
{
    const bool isGone = old != place && old.startsWith("~/")
        && !missingFolders({ expandingTilde(old) }).isEmpty();
    if (isGone)
        Sql::execute(database,
            "UPDATE menu_items SET target_path = ? || substr(target_path, length(?) + 1) "
            "WHERE instr(target_path || '/', ? || '/') = 1",
            place, old, old);
}

}

void FactoryMenus::updateStandardFolders(SQLite::Database& database)
{
    QList<std::pair<QString, QString>> changes;
    // One that lies in another comes first, which would take it along.
    for (const auto& menuTemplate : Sql::records<MenuTemplate>(SQLite::Statement(database,
             "SELECT * FROM menu_templates WHERE builtin = 1 AND identifier IS NOT NULL "
             "ORDER BY length(target_path) DESC"))) {
        const auto folder = standardFolderOfTemplate(*menuTemplate->identifier);
        if (!folder)
            continue;
        const auto place = abbreviatingWithTilde(standardFolder(*folder));
        if (place == menuTemplate->targetPath)
            continue;
        // The home folder stands for one that the user doesn't have: nothing should move there. By
        // the old name the items are found when there is such a folder again, or on another
        // computer.
        const auto old = menuTemplate->targetPath.value_or(QString());
        const bool isSwitchedOff = place == "~";
        if (isSwitchedOff && isInUse(database, old))
            continue;
        Sql::execute(database, "UPDATE menu_templates SET target_path = ? WHERE id = ?", place,
            menuTemplate->id);
        if (isSwitchedOff)
            continue;
        Sql::execute(database,
            "UPDATE menu_items SET target_path = ? WHERE template_id = ? AND target_path = ?",
            place, menuTemplate->id, old);
        changes.append({ old, place });
    }
    // Two of them may have been the same folder: each takes its own items before the others follow.
    for (const auto& [old, place] : changes)
        followStandardFolder(database, old, place);
}

void FactoryMenus::buildOnFirstUse(
    SQLite::Database& database, const AppDatabase::OpenWithAvailable& openWithAvailable)
{
    // The mark keeps menus empty that the user has emptied.
    if (database.execAndGet("PRAGMA user_version").getInt() != 0)
        return;
    SQLite::Transaction transaction(database, SQLite::TransactionBehavior::IMMEDIATE);
    if (database.execAndGet("SELECT count(*) FROM menu_items").getInt() == 0) {
        build(database, openWithAvailable);
        Sql::execute(database, "INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)",
            BackupNote::key, BackupNote::none);
    }
    database.exec("PRAGMA user_version = 1");
    transaction.commit();
}

void FactoryMenus::restore(
    SQLite::Database& database, const AppDatabase::OpenWithAvailable& openWithAvailable)
{
    // What the user has made moves to the end of the top level when its submenu goes.
    database.exec("UPDATE menu_items SET parent_menu_id = NULL, "
                  "sort_order = sort_order + (SELECT max(sort_order) + 1 FROM menu_items) "
                  "WHERE plugin_id IS NULL AND builtin = 0 AND parent_menu_id NOT IN "
                  "(SELECT id FROM menu_items WHERE plugin_id IS NULL AND builtin = 0)");
    database.exec("DELETE FROM menu_items WHERE NOT (plugin_id IS NULL AND builtin = 0)");
    build(database, openWithAvailable);
    // The factory menus begin each menu, as at first.
    database.exec("UPDATE menu_items SET sort_order = place FROM "
                  "(SELECT id AS item, row_number() OVER (PARTITION BY menu_location "
                  "ORDER BY builtin DESC, sort_order, id) - 1 AS place "
                  "FROM menu_items WHERE parent_menu_id IS NULL) WHERE id = item");
}

int FactoryMenus::createPluginItems(
    SQLite::Database& database, const QString& pluginId, bool enabled)
{
    const auto templates = Sql::records<MenuTemplate>(Sql::statement(database,
        "SELECT * FROM menu_templates WHERE plugin_id = ? ORDER BY sort_order, id", pluginId));
    std::optional<qint64> submenuId;
    for (const auto& menuTemplate : templates) {
        auto item = menuTemplate->makeMenuItem();
        item.enabled = enabled;
        if (menuTemplate->showInContextMenu || !menuTemplate->showInStatusBar) {
            if (!submenuId)
                submenuId = pluginsSubmenu(database);
            item.parentMenuId = submenuId;
        } else {
            // Plugins without an entry in the context menu show themselves in the status bar.
            item.menuLocation = MenuLocation::statusBar;
        }
        item.sortOrder = nextPlace(database, item.menuLocation, item.parentMenuId);
        item.insert(database);
    }
    return templates.size();
}
