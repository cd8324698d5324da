#pragma once

#include "Core/Data/MenuManager.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Queues/UndoManager.h"

#include <functional>
#include <QHash>
#include <QSet>

/// One of the two menus as a tree, with every change that its editor makes. Main thread only.
///
/// A change is stored at once and can be undone. It loads the tree anew and tells no view: whoever
/// makes it redraws afterwards.
class MenuDataSource {
public:
    using WriteFailureHandler
        = std::function<void(const QString& actionName, const std::exception_ptr& error)>;

    /// The location is one of MenuLocation.
    explicit MenuDataSource(QString location, MenuManager& menuManager = MenuManager::shared());

    /// Reads the menu again and answers whether it has changed; a search stays in force. When it
    /// can't be read, what is known stays.
    bool loadAllMenus();

    const QString& location() const { return m_location; }
    /// Disabled ones too, and those whose parent is missing, which the tree never shows.
    QList<MenuItem> allMenuItems() const;
    /// What the search lets through; everything without one.
    QList<MenuItem> displayedTopLevelItems() const;
    QList<MenuItem> displayedChildren(qint64 parentId) const;
    bool isDisplayed(const MenuItem& item) const;
    /// The same whatever is searched for; of the top level without a parent.
    QList<MenuItem> siblings(const std::optional<qint64>& parentId) const;
    std::optional<MenuItem> menuItem(qint64 id) const;
    std::optional<MenuItem> parent(const MenuItem& item) const;

    /// Shows the items with this text in their title, and all that they lie in.
    void setSearchFilter(const QString& keyword);
    /// Trimmed and in lower case; empty when everything is shown.
    const QString& searchText() const { return m_searchText; }
    bool isFiltering() const { return !m_searchText.isEmpty(); }

    /// The ids of these and of all that lies in them, whatever is searched for.
    QSet<qint64> subtree(const QList<MenuItem>& items) const;
    /// Leaves out those that lie inside another one of them.
    QList<MenuItem> outermostItems(const QList<MenuItem>& items) const;
    /// Not into itself or one of its descendants. No parent stands for the top level.
    bool canMove(const MenuItem& item, const std::optional<MenuItem>& parent) const;

    // Placing. No parent stands for the top level; an index counts all siblings, also those that
    // a search hides. The stored items are answered, none when the change failed.

    /// As the last of its siblings.
    std::optional<MenuItem> addMenuItem(
        const MenuItem& item, const std::optional<MenuItem>& parent = {});
    QList<MenuItem> addMenuItems(QList<MenuItem> items, const std::optional<MenuItem>& parent = {});
    std::optional<MenuItem> insertMenuItem(
        const MenuItem& item, int index, const std::optional<MenuItem>& parent);
    std::optional<MenuItem> insertMenuItemAfter(const MenuItem& item, const MenuItem& reference);
    QList<MenuItem> insertMenuItems(
        QList<MenuItem> items, int index, const std::optional<MenuItem>& parent);
    QList<MenuItem> insertMenuItemsAfter(const QList<MenuItem>& items, const MenuItem& reference);
    /// A new submenu together with what lies in it.
    std::optional<MenuItem> insertSubmenu(const MenuItem& submenu, QList<MenuItem> children,
        int index, const std::optional<MenuItem>& parent);
    /// The index counts the siblings without the moving items.
    void moveMenuItem(const MenuItem& item, const std::optional<MenuItem>& parent, int index);
    void moveMenuItems(
        const QList<MenuItem>& items, const std::optional<MenuItem>& parent, int index);

    // Other changes. Items go with all that lies in them.

    void removeMenuItem(const MenuItem& item);
    void removeMenuItems(const QList<MenuItem>& items);
    /// False when nothing was stored: the item is as it was, has gone, or the change failed.
    bool updateMenuItem(const MenuItem& item);
    /// False when that failed.
    bool updateMenuItems(const QList<MenuItem>& items);
    /// For work that ends after the user has gone on to another item. The editor hears of it below.
    void updateLeftItem(qint64 id, const std::function<void(MenuItem& item)>& change);
    const Subject<MenuItem> leftItemChanged;
    /// Sets it back to its template and answers it; nothing when that failed.
    std::optional<MenuItem> resetMenuItem(const MenuItem& item);

    /// For a change beside the menu, such as of a template file. Throws when it fails; what fails
    /// as it is undone can't be undone any more.
    void change(const QString& actionName, const std::function<void()>& change,
        const std::function<void()>& wayBack);

    /// A plugin was switched on or off, and its items with it: going back to a state before that
    /// leaves them as the plugin is.
    void pluginWasSwitched(const QString& pluginId, bool isEnabled);
    UndoManager& undoManager() { return m_undoManager; }
    /// What was moved by the action that has just been undone or redone; nothing when it was
    /// another change.
    QList<MenuItem> movedItems() const;
    void resetUndoHistory();
    /// Hears of each change that couldn't be stored, with its name for the user.
    void setWriteFailureHandler(WriteFailureHandler handler);

private:
    /// Loads and snapshots share the rows that haven't changed between them.
    using Rows = QList<std::shared_ptr<const MenuItem>>;
    /// Pairs of id and new place.
    using Orders = QList<std::pair<qint64, int>>;
    using SubmenuMap = QHash<qint64, Rows>;

    void rebuildTree();
    void applyFilter();
    bool isShown(const MenuItem& item, int level = 1);
    bool titleMatches(const MenuItem& item) const;
    static QList<MenuItem> records(const Rows& rows);

    /// Places the items and answers the new orders of those beside them.
    Orders makeRoom(QList<MenuItem>& items, int index, const std::optional<MenuItem>& parent) const;

    /// The body is one transaction: a change is stored whole or not at all.
    bool performWrite(const QString& actionName, const std::function<void(SQLite::Database&)>& body,
        const QList<qint64>& movedIds = {});
    /// With the plugins as those switches that followed the snapshot have left them.
    bool restore(Rows snapshot, qsizetype firstSwitch, const QString& actionName,
        const QList<qint64>& movedIds);

    const QString m_location;
    MenuManager& m_menuManager;
    Rows m_rows;
    /// The way back to a menu that was never read would delete all that is in it.
    bool m_hasLoaded = false;
    QHash<qint64, std::shared_ptr<const MenuItem>> m_rowsById;
    Rows m_topLevelItems;
    SubmenuMap m_submenuMap;

    QString m_searchText;
    Rows m_filteredTopLevelItems;
    SubmenuMap m_filteredSubmenuMap;

    UndoManager m_undoManager;
    QList<qint64> m_movedIds;
    /// Pairs of plugin and new state, in their order.
    QList<std::pair<QString, bool>> m_pluginSwitches;
    WriteFailureHandler m_writeFailureHandler;
};
