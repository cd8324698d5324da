#pragma once

#include "Platform/Base/Values/Value.h"

#include <map>
#include <memory>
#include <QImage>

class QPoint;

/// The icon of an item in the panel: a picture, of which only the transparency counts, else the
/// symbol of this name.
struct StatusBarIcon {
    QImage picture = {};
    std::optional<QString> symbol = {};
};

/// What plugins show in the panel. May be called from any thread; an id without an item throws.
class PanelItems {
public:
    static PanelItems& shared();

    /// Answers the id of the new item.
    QString create(const std::optional<QString>& title, const StatusBarIcon& icon,
        const std::optional<QString>& tooltip, const QString& pluginId);
    void remove(const QString& itemId);
    void removeAll(const QString& pluginId);
    void setTitle(const QString& itemId, const QString& title);
    void setTooltip(const QString& itemId, const QString& tooltip);
    /// A symbol that doesn't exist changes nothing; neither picture nor symbol takes the icon away.
    void setIcon(const QString& itemId, const StatusBarIcon& icon);

    /// An item's menus are told apart: an open one stays when the plugin sets another.
    struct MenuNames {
        QString current;
        /// A choice from it may still come.
        QString openedLast;
    };
    /// A click then opens this menu. What is chosen there is posted as `statusBarItemClicked`.
    MenuNames setMenu(const QString& itemId, const Value::List& entries, const QString& pluginId);

private:
    struct Item;

    PanelItems() = default;

    Item& find(const QString& itemId);
    void openMenu(const QString& itemId, const QPoint& point);

    // Used on the main thread only.
    std::map<QString, std::shared_ptr<Item>> m_items;
    bool m_isMenuOpen = false;
};
