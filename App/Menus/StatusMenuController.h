#pragma once

#include "App/Menus/StatusBarMenuBuilder.h"
#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Desktop/Panel/StatusIcon.h"

#include <memory>
#include <optional>
#include <QObject>

/// The application's icon in the panel. A left click opens the main window, a right click a menu
/// with the user's own items above the entries of the program. On the main thread.
class StatusMenuController : public QObject {
public:
    StatusMenuController();
    ~StatusMenuController() override;

    void showStatusItem();
    void removeStatusItem();

    /// What a right click would open now. Never reads the database.
    const Menu& currentMenu();

private:
    void loadMenuCache();
    void setupMenu();
    void rebuildMenu();
    void removeDynamicMenuItems();

    void statusBarButtonClicked(StatusIcon::Button button, const QPoint& point);
    void onMenuItemAction(const MenuEntry& entry);
    void onRestartFinder();

    QList<MenuItem> m_cachedTopLevelMenuItems;
    std::optional<StatusBarMenuBuilder> m_menuBuilder;

    Menu m_menu;
    /// How many of its entries stand for the user's items; they come first.
    qsizetype m_dynamicMenuItems = 0;
    bool m_isMenuOpen = false;
    std::unique_ptr<StatusIcon::Item> m_statusItem;
    DisposeBag m_disposeBag;
};
