#include "Core/UI/PanelItems.h"

#include "Core/Data/Notifications.h"
#include "Core/UI/MenuView.h"
#include "Core/UI/StatusBarMenu.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Panel/PanelDrawing.h"
#include "Platform/Desktop/Panel/StatusIcon.h"
#include "Platform/Images/Symbols.h"

struct PanelItems::Item {
    std::unique_ptr<StatusIcon::Item> statusItem;
    QString pluginId;
    /// What its menu reports to.
    QString menuPluginId = {};
    Value::List menu = {};
    MenuNames menus = {};
};

namespace {

/// Null when there is neither a picture nor such a symbol.
QIcon panelIcon(const StatusBarIcon& icon)
{
    constexpr int size = 18;
    constexpr int pixelsPerPoint = 4;
    const auto picture = icon.picture.isNull() && icon.symbol
        ? Symbols::image(*icon.symbol, size, Qt::white, Symbols::Weight::Regular, pixelsPerPoint)
        : icon.picture;
    return picture.isNull() ? QIcon() : PanelDrawing::mask(picture);
}

void postClick(
    const QString& itemId, const QString& menu, const QString& identifier, const QString& pluginId)
{
    DistributedNotificationCenter::shared().post(Notifications::statusBarItemClicked,
        Value::dictionary({
            { StatusBarItemClick::itemKey, itemId },
            { StatusBarItemClick::menuItemKey, identifier },
            { StatusBarItemClick::menuKey, menu },
            { StatusBarItemClick::pluginIdKey, pluginId },
        }));
}

}

PanelItems& PanelItems::shared()
{
    // Never destroyed: plugins may still take their items away while the process exits.
    static auto* items = new PanelItems;
    return *items;
}

QString PanelItems::create(const std::optional<QString>& title, const StatusBarIcon& icon,
    const std::optional<QString>& tooltip, const QString& pluginId)
{
    Log::info("[MainAppService] createStatusBarItem for plugin ", pluginId);
    return MainQueue::sync([&] {
        const auto itemId = "mb_" + uniqueId().left(8);
        auto item = StatusIcon::shared().show(pluginId, panelIcon(icon),
            tooltip.value_or(QString()), [this, itemId](StatusIcon::Button, const QPoint& point) {
                // The panel waits until this call returns, so the menu opens after it.
                MainQueue::post([this, itemId, point] { openMenu(itemId, point); });
            });
        if (title)
            item->setTitle(*title);
        m_items.emplace(itemId, std::make_shared<Item>(Item { std::move(item), pluginId }));
        return itemId;
    });
}

PanelItems::Item& PanelItems::find(const QString& itemId)
{
    const auto item = m_items.find(itemId);
    if (item == m_items.end())
        throw AppError("MainAppService", 0, "Status bar item not found: " + itemId);
    return *item->second;
}

void PanelItems::remove(const QString& itemId)
{
    Log::debug("[MainAppService] deleteStatusBarItem: ", itemId);
    MainQueue::sync([&] {
        find(itemId);
        m_items.erase(itemId);
    });
}

void PanelItems::removeAll(const QString& pluginId)
{
    Log::info("[MainAppService] deleteAllStatusBarItems for plugin ", pluginId);
    MainQueue::sync([&] {
        std::erase_if(m_items, [&](const auto& item) { return item.second->pluginId == pluginId; });
    });
}

void PanelItems::setTitle(const QString& itemId, const QString& title)
{
    MainQueue::sync([&] { find(itemId).statusItem->setTitle(title); });
}

void PanelItems::setTooltip(const QString& itemId, const QString& tooltip)
{
    MainQueue::sync([&] { find(itemId).statusItem->setToolTip(tooltip); });
}

void PanelItems::setIcon(const QString& itemId, const StatusBarIcon& icon)
{
    MainQueue::sync([&] {
        auto& item = find(itemId);
        const auto drawing = panelIcon(icon);
        if (!drawing.isNull() || !icon.symbol)
            item.statusItem->setIcon(drawing);
    });
}

PanelItems::MenuNames PanelItems::setMenu(
    const QString& itemId, const Value::List& entries, const QString& pluginId)
{
    Log::debug("[MainAppService] setStatusBarMenu: ", itemId, ", items=", entries.size());
    return MainQueue::sync([&] {
        auto& item = find(itemId);
        item.menu = entries;
        item.menuPluginId = pluginId;
        item.menus.current = uniqueId();
        return item.menus;
    });
}

void PanelItems::openMenu(const QString& itemId, const QPoint& point)
{
    const auto item = m_items.find(itemId);
    if (item == m_items.end() || item->second->menu.isEmpty() || m_isMenuOpen)
        return;
    // The item may be gone, or have another menu, before this one closes.
    const auto name = item->second->menus.current;
    item->second->menus.openedLast = name;
    const auto menu = statusBarMenu(item->second->menu,
        [itemId, name, pluginId = item->second->menuPluginId](
            const QString& identifier) { postClick(itemId, name, identifier, pluginId); });
    m_isMenuOpen = true;
    const auto chosen = MenuView::shared().popUp(menu, point);
    m_isMenuOpen = false;
    if (chosen && chosen->action)
        chosen->action(*chosen);
}
