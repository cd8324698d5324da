#pragma once

#include "Core/Data/MenuTree.h"

#include <functional>
#include <memory>
#include <utility>

class AppDatabase;
class MenuTemplate;

/// The store of the menu items. Lists come in the order of the menu. Reading never throws: a
/// failure is logged and gives nothing. Writing throws, and tells every process when it is done.
class MenuManager {
public:
    static MenuManager& shared();

    explicit MenuManager(AppDatabase& database);
    ~MenuManager();

    std::optional<MenuItem> fetch(qint64 id) const;
    /// All that is enabled in a menu, by one query.
    MenuTree fetchTree(const QString& location) const;
    /// The enabled items without a parent.
    QList<MenuItem> fetchTopLevel(const QString& location) const;
    /// The enabled items of a submenu.
    QList<MenuItem> fetchSubmenu(qint64 parentId) const;
    /// Disabled ones too; of both menus when no location is given.
    QList<MenuItem> fetchAll(const std::optional<QString>& location = std::nullopt) const;
    /// For those who write them back, and mustn't take a failure for an empty menu.
    std::optional<QList<MenuItem>> fetchAllIfReadable(
        const std::optional<QString>& location = std::nullopt) const;
    int countPluginMenuItems(const QString& pluginId) const;

    /// Inserts an item without id, else updates its whole row. An item that somebody else has
    /// deleted stays deleted. Answers the item as stored.
    MenuItem save(MenuItem item);
    /// The same for several items: all of them or, when something is thrown, none.
    QList<MenuItem> save(QList<MenuItem> items);
    /// Pairs of id and place.
    void updateOrders(const QList<std::pair<qint64, int>>& orders);
    void remove(qint64 id);
    void remove(const QList<qint64>& ids);
    /// Brings deleted items back under their old ids.
    void restore(const QList<MenuItem>& items);
    /// Sets an item back to what its template says; its place in the menu stays.
    MenuItem resetToTemplate(qint64 itemId);

    /// Several changes that belong together, made with the functions below: all of them or, when
    /// something is thrown, none.
    void change(const std::function<void(SQLite::Database&)>& changes);
    // Part of the caller's transaction, who also tells of the change.
    static QList<MenuItem> save(SQLite::Database& database, QList<MenuItem> items);
    static void updateOrders(
        SQLite::Database& database, const QList<std::pair<qint64, int>>& orders);
    static void remove(SQLite::Database& database, const QList<qint64>& ids);
    static void restore(SQLite::Database& database, const QList<MenuItem>& items);
    static MenuItem resetToTemplate(SQLite::Database& database, qint64 itemId);

    /// Puts the plugin's templates into the menus.
    void createMenuItemsForPlugin(const QString& pluginId);
    /// Answers the id of the new item.
    qint64 createFromTemplate(qint64 templateId, int sortOrder, const QString& location);
    // Part of the caller's transaction, who also tells of the change.
    static void setPluginMenuItemsEnabled(
        SQLite::Database& database, const QString& pluginId, bool enabled);
    static void askBeforePluginWorksAsRoot(SQLite::Database& database, const QString& pluginId);
    static void deletePluginMenuItems(SQLite::Database& database, const QString& pluginId);
    /// Those that still have the title of their template.
    static void renamePluginMenuItems(
        SQLite::Database& database, const MenuTemplate& menuTemplate, const QString& title);

    /// Tells every process that the menus have changed, once for several changes in a row. From
    /// any thread.
    void notifyChange();

private:
    struct Announcement;

    static void doPostNotification();

    AppDatabase& m_database;
    std::shared_ptr<Announcement> m_announcement;
};
