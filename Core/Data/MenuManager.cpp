/*
 * Reads and changes the stored menu items and tells other processes when they have changed. Public
 * changes run inside one database write and then call notifyChange, which gathers quick
 * successions of them into a single announcement. The variants that take a database work within a
 * write that the caller has begun and announce nothing, so that caller has to see to it. Failed
 * reads are logged and answer with an empty value, while failed writes reach the caller as
 * exceptions.
 */
#include "Core/Data/MenuManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/FactoryMenus.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

#include <cmath>
#include <QCoreApplication>

using namespace std::chrono_literals;

namespace {

/// Changes that follow each other within this time are announced together.
constexpr auto announcementDelay = 300ms;

// Drops the fraction: 12.9 becomes 12.
double currentSecond() { return std::floor(currentTime()); }

QString joined(const QList<qint64>& ids)
{
    QStringList texts;
    for (const auto id : ids)
        texts.append(QString::number(id));
    return texts.join(", ");
}

std::optional<MenuItem> itemWithId(SQLite::Database& database, qint64 id)
{
    return Sql::first<MenuItem>(
        Sql::statement(database, "SELECT * FROM menu_items WHERE id = ?", id));
}

std::shared_ptr<MenuTemplate> templateWithId(SQLite::Database& database, qint64 id)
{
    return Sql::first<MenuTemplate>(
        Sql::statement(database, "SELECT * FROM menu_templates WHERE id = ?", id));
}

// All failures made here share the code -1, so only the text tells them apart.
AppError failure(const QString& text) { return AppError("MenuManager", -1, text); }

AppError templateIsMissing()
{
    return failure(localized("找不到该菜单项对应的模板（可能已被移除），无法恢复默认。"));
}

/// What the template says, in the item's place.
MenuItem itemAsInTemplate(const MenuItem& item, const MenuTemplate& menuTemplate)
{
    // Starts from the template and puts back what belongs to this item: its identity, its place,
    // its origin and a few of the user's choices. A field not listed here takes the template's
    // value, so one that should survive a reset has to be added.
    auto reset = menuTemplate.makeMenuItem();
    reset.id = item.id;
    reset.menuLocation = item.menuLocation;
    reset.enabled = item.enabled;
    reset.builtin = item.builtin;
    reset.sortOrder = item.sortOrder;
    reset.parentMenuId = item.parentMenuId;
    reset.templateId = item.templateId;
    reset.pluginId = item.pluginId;
    reset.pluginMenuId = item.pluginMenuId;
    reset.revealAfterAction = item.revealAfterAction;
    reset.description = item.description;
    reset.createdAt = item.createdAt;
    return reset;
}

}

/// The news that is still to be told. It may outlive its store in a queued task.
struct MenuManager::Announcement {
    // Guards the members below, as changes may be announced from one thread while the timer fires
    // on another.
    std::mutex mutex;
    bool isDue = false;
    Disposable timer;
    QMetaObject::Connection quitting;

    void postIfDue()
    {
        {
            std::scoped_lock lock(mutex);
            // Takes the flag and clears it in one step. The timer and the end of the program can
            // both get here, and only the first of them posts.
            if (!std::exchange(isDue, false))
                return;
        }
        // Outside the lock, so that a receiver which changes the menu at once can enter
        // notifyChange without blocking itself.
        MenuManager::doPostNotification();
    }
};

MenuManager& MenuManager::shared()
{
    // Never deleted, so the destructor runs for other instances only.
    static auto* menus = new MenuManager(AppDatabase::shared());
    return *menus;
}

MenuManager::MenuManager(AppDatabase& database)
    : m_database(database)
    , m_announcement(std::make_shared<Announcement>())
{
}

MenuManager::~MenuManager()
{
    // Drops news that is still waiting. A task already in the queue holds only a weak pointer and
    // does nothing once the announcement is gone.
    m_announcement->timer.dispose();
    QObject::disconnect(m_announcement->quitting);
}

std::optional<MenuItem> MenuManager::fetch(qint64 id) const
{
    return m_database.readOr({}, "[MenuManager] Failed to fetch menu item " + QString::number(id),
        [&](SQLite::Database& database) { return itemWithId(database, id); });
}

MenuTree MenuManager::fetchTree(const QString& location) const
{
    // One query for all enabled items, so that the levels of the tree come from the same state of
    // the database.
    const auto items = m_database.readOr(
        {}, "[MenuManager] Failed to fetch the menu", [](SQLite::Database& database) {
            return Sql::records<MenuItem>(SQLite::Statement(
                database, "SELECT * FROM menu_items WHERE enabled = 1 ORDER BY sort_order, id"));
        });

    MenuTree tree;
    SubmenuCache children;
    for (const auto& item : items) {
        // The parent decides before the location does: a child is filed under its parent even if
        // its own location differs.
        if (item.parentMenuId)
            children[*item.parentMenuId].append(item);
        else if (item.menuLocation == location)
            tree.topLevel.append(item);
    }
    // What hangs on a disabled item, or in the other menu, stays out.
    auto open = tree.topLevel;
    // Goes down one level per round. If submenu 5 is at the top and holds submenu 8, the first
    // round files the children of 5 and the second those of 8. Submenus below the last permitted
    // level are left out.
    for (int level = 0; level < MenuTree::mostLevels && !open.isEmpty(); ++level) {
        for (const auto& item : std::exchange(open, {})) {
            if (!item.isSubmenu() || !item.id)
                continue;
            // An empty submenu gets an entry too, with an empty list.
            tree.submenus.insert(*item.id, children.value(*item.id));
            open += children.value(*item.id);
        }
    }
    return tree;
}

QList<MenuItem> MenuManager::fetchTopLevel(const QString& location) const
{
    return m_database.readOr(
        {}, "[MenuManager] Failed to fetch top-level menu items", [&](SQLite::Database& database) {
            return Sql::records<MenuItem>(Sql::statement(database,
                "SELECT * FROM menu_items WHERE menu_location = ? AND parent_menu_id IS NULL "
                "AND enabled = 1 ORDER BY sort_order, id",
                location));
        });
}

QList<MenuItem> MenuManager::fetchSubmenu(qint64 parentId) const
{
    return m_database.readOr({},
        "[MenuManager] Failed to fetch submenu items for parent " + QString::number(parentId),
        [&](SQLite::Database& database) {
            return Sql::records<MenuItem>(Sql::statement(database,
                "SELECT * FROM menu_items WHERE parent_menu_id = ? AND enabled = 1 "
                "ORDER BY sort_order, id",
                parentId));
        });
}

QList<MenuItem> MenuManager::fetchAll(const std::optional<QString>& location) const
{
    // Here an unreadable database looks like an empty menu. Use fetchAllIfReadable where the
    // difference matters.
    return fetchAllIfReadable(location).value_or(QList<MenuItem>());
}

std::optional<QList<MenuItem>> MenuManager::fetchAllIfReadable(
    const std::optional<QString>& location) const
{
    // Disabled items are included. Without a location the column is compared with itself, so the
    // rows of every menu match. A failed read gives no list at all, as opposed to an empty one.
    return m_database.readOr(
        {}, "[MenuManager] Failed to fetch all menu items", [&](SQLite::Database& database) {
            return std::optional(Sql::records<MenuItem>(Sql::statement(database,
                "SELECT * FROM menu_items WHERE menu_location = ifnull(?, menu_location) "
                "ORDER BY sort_order, id",
                location)));
        });
}

int MenuManager::countPluginMenuItems(const QString& pluginId) const
{
    return m_database.readOr(
        0, "[MenuManager] Failed to count plugin menu items", [&](SQLite::Database& database) {
            // COUNT answers with one row even when nothing matches, so there is a value to take.
            return *Sql::firstValue<int>(Sql::statement(
                database, "SELECT COUNT(*) FROM menu_items WHERE plugin_id = ?", pluginId));
        });
}

MenuItem MenuManager::save(MenuItem item) { return save(QList { std::move(item) }).first(); }

QList<MenuItem> MenuManager::save(QList<MenuItem> items)
{
    if (items.isEmpty())
        return {};
    const auto changed = m_database.write([&](SQLite::Database& database) {
        // The connection counts changed rows over its whole life; the difference is what this save
        // did. If each item's row had been deleted meanwhile, it is 0 and nothing is announced.
        const auto before = database.getTotalChanges();
        items = save(database, items);
        return database.getTotalChanges() - before;
    });
    if (changed > 0)
        notifyChange();
    return items;
}

void MenuManager::updateOrders(const QList<std::pair<qint64, int>>& orders)
{
    change([&](SQLite::Database& database) { updateOrders(database, orders); });
}

void MenuManager::remove(qint64 id) { remove(QList { id }); }

void MenuManager::remove(const QList<qint64>& ids)
{
    change([&](SQLite::Database& database) { remove(database, ids); });
}

void MenuManager::restore(const QList<MenuItem>& items)
{
    change([&](SQLite::Database& database) { restore(database, items); });
}

MenuItem MenuManager::resetToTemplate(qint64 itemId)
{
    MenuItem reset;
    // Filled inside the write, and returned only once that has succeeded.
    change([&](SQLite::Database& database) { reset = resetToTemplate(database, itemId); });
    return reset;
}

// An exception from the write skips the announcement. Unlike save, this doesn't count rows, so
// even an empty list of changes is announced.
void MenuManager::change(const std::function<void(SQLite::Database&)>& changes)
{
    m_database.write(changes);
    notifyChange();
}

QList<MenuItem> MenuManager::save(SQLite::Database& database, QList<MenuItem> items)
{
    const auto now = currentTime();
    QList<qint64> missing;
    for (auto& item : items) {
        // Set before the row is written, so that the returned items carry the same time as the
        // table.
        item.updatedAt = now;
        // Items without an id become new rows and receive one. An item whose row has gone is not
        // inserted again, or a late save would bring back what the user deleted; it is still
        // returned with the others.
        if (!item.id)
            item.insert(database);
        else if (!item.update(database))
            missing.append(*item.id);
    }
    if (!missing.isEmpty())
        Log::debug(
            "[MenuManager] Update skipped (row may be deleted): no row with id ", joined(missing));
    return items;
}

void MenuManager::updateOrders(
    SQLite::Database& database, const QList<std::pair<qint64, int>>& orders)
{
    if (orders.isEmpty())
        return;
    // An id without a row changes nothing and is no error.
    for (const auto& [id, order] : orders)
        Sql::execute(database, "UPDATE menu_items SET sort_order = ?, updated_at = ? WHERE id = ?",
            order, currentSecond(), id);
    Log::info("[MenuManager] Updated ", orders.size(), " menu item orders");
}

void MenuManager::remove(SQLite::Database& database, const QList<qint64>& ids)
{
    if (ids.isEmpty())
        return;
    for (const auto id : ids)
        Sql::execute(database, "DELETE FROM menu_items WHERE id = ?", id);
    Log::info("[MenuManager] Deleted ", ids.size(), " menu items: ids=", joined(ids));
}

void MenuManager::restore(SQLite::Database& database, const QList<MenuItem>& items)
{
    if (items.isEmpty())
        return;
    QList<qint64> ids;
    // Works on a copy, because insert may set the id. Items that have one keep it, so references
    // from their children hold again.
    for (auto item : items) {
        item.insert(database);
        ids.append(*item.id);
    }
    Log::info("[MenuManager] Restored ", ids.size(), " menu item(s): ids=", joined(ids));
}

// Throws when the item, its template id or the template itself is missing, before anything is
// written.
MenuItem MenuManager::resetToTemplate(SQLite::Database& database, qint64 itemId)
{
    const auto unreadable = failure(localized("重置后无法读取菜单项。"));
    const auto item = itemWithId(database, itemId);
    if (!item)
        throw unreadable;
    if (!item->templateId)
        throw failure(localized("该菜单项没有来源模板，无默认配置可恢复。"));
    const auto menuTemplate = templateWithId(database, *item->templateId);
    if (!menuTemplate)
        throw templateIsMissing();
    itemAsInTemplate(*item, *menuTemplate).update(database);
    // Read back so that the caller gets what the table now holds. This also catches an update that
    // found no row, whose result is not looked at above.
    const auto stored = itemWithId(database, itemId);
    if (!stored)
        throw unreadable;
    Log::info("[MenuManager] Reset menu item to template default: id=", itemId,
        ", templateId=", *stored->templateId);
    return *stored;
}

void MenuManager::createMenuItemsForPlugin(const QString& pluginId)
{
    const auto count = m_database.write([&](SQLite::Database& database) {
        return FactoryMenus::createPluginItems(database, pluginId, true);
    });
    Log::info("[MenuManager] Created ", count, " menu items for plugin: ", pluginId);
    notifyChange();
}

qint64 MenuManager::createFromTemplate(qint64 templateId, int sortOrder, const QString& location)
{
    const auto id = m_database.write([&](SQLite::Database& database) {
        const auto menuTemplate = templateWithId(database, templateId);
        // Throwing inside the write means that no item is inserted and nothing is announced.
        if (!menuTemplate)
            throw templateIsMissing();
        auto item = menuTemplate->makeMenuItem();
        item.menuLocation = location;
        item.sortOrder = sortOrder;
        item.parentMenuId = menuTemplate->parentMenuId;
        // Both times are equal in a new item.
        item.createdAt = item.updatedAt = currentSecond();
        item.insert(database);
        // Set by the insert just before.
        return *item.id;
    });
    Log::info("[MenuManager] Created menu instance: id=", id, ", templateId=", templateId,
        ", location=", location);
    notifyChange();
    return id;
}

// Reaches all items of the plugin, including those that the user had switched on or off one by
// one. The caller announces the change.
void MenuManager::setPluginMenuItemsEnabled(
    SQLite::Database& database, const QString& pluginId, bool enabled)
{
    const int count = Sql::execute(
        database, "UPDATE menu_items SET enabled = ? WHERE plugin_id = ?", enabled, pluginId);
    if (count > 0)
        Log::info("[MenuManager] ", enabled ? "Enabled " : "Disabled ", count,
            " menu items for plugin: ", pluginId);
}

void MenuManager::askBeforePluginWorksAsRoot(SQLite::Database& database, const QString& pluginId)
{
    // Touches only items that run as root without asking; any other setting stays as it is.
    Sql::execute(database,
        "UPDATE menu_items SET exec_privilege = ? WHERE plugin_id = ? AND exec_privilege = ?",
        ExecPrivilege::ask, pluginId, ExecPrivilege::root);
}

void MenuManager::deletePluginMenuItems(SQLite::Database& database, const QString& pluginId)
{
    const int count
        = Sql::execute(database, "DELETE FROM menu_items WHERE plugin_id = ?", pluginId);
    Log::info("[MenuManager] Deleted ", count, " menu items for plugin: ", pluginId);
}

void MenuManager::renamePluginMenuItems(
    SQLite::Database& database, const MenuTemplate& menuTemplate, const QString& title)
{
    // Only items that still carry the template's title are renamed. If "Compress" becomes "Pack",
    // an item called "Compress" follows, but one that the user named "My zip" stays. The template
    // passed in must therefore still have its old title.
    Sql::execute(database,
        "UPDATE menu_items SET title = ? WHERE plugin_id = ? AND plugin_menu_id = ? AND title = ?",
        title, menuTemplate.pluginId, menuTemplate.pluginMenuId, menuTemplate.title);
}

void MenuManager::notifyChange()
{
    // A weak pointer, so that neither the timer nor the connection keeps the announcement alive
    // after its store.
    const auto postIfDue = [weak = std::weak_ptr(m_announcement)] {
        if (const auto announcement = weak.lock())
            announcement->postIfDue();
    };
    auto& announcement = *m_announcement;
    std::scoped_lock lock(announcement.mutex);
    announcement.isDue = true;
    // Each change starts the wait anew: changes at 0, 200 and 400 ms lead to one post at about 700
    // ms.
    announcement.timer.dispose();
    announcement.timer = MainQueue::postAfter(announcementDelay, postIfDue);
    // Without the last news the extension would go on with the old menu.
    if (!announcement.quitting && QCoreApplication::instance())
        announcement.quitting = QObject::connect(
            QCoreApplication::instance(), &QCoreApplication::aboutToQuit, postIfDue);
}

void MenuManager::doPostNotification()
{
    // Carries no details, so a receiver has to read the menu again.
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
    Log::info("[MenuManager] Posted settingDidChanged notification");
}
