/*
 * Turns what the designer sends into calls on the data source and then tells the views, because
 * the data source tells none itself. Removing and resetting keep one order: the inspector is
 * cleared, the menu is changed, and then the rows are redrawn.
 */
#include "Features/MenuEditor/ViewModels/MenuDesignerViewModel.h"

#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Platform/Base/Log.h"

MenuDesignerViewModel::MenuDesignerViewModel()
{
    // The handlers capture this, so their subscriptions go into a bag that is a member and end
    // with the object.
    const auto follow = [this](const auto& input, auto handler) {
        input.subscribe(std::move(handler)).disposedBy(m_disposeBag);
    };
    follow(restoreDefaultsTapped, [this](auto) { restoreDefaultsConfirmation.send({}); });
    follow(searchTextInput, [this](const QString& text) { search(text); });
    follow(removeMenuItem, [this](const MenuItem& item) { remove(item); });
    follow(removeMenuItems, [this](const QList<MenuItem>& items) { remove(items); });
    follow(resetMenuItemToDefault, [this](const MenuItem& item) { reset(item); });
}

void MenuDesignerViewModel::setDataSource(std::shared_ptr<MenuDataSource> dataSource)
{
    m_dataSource = std::move(dataSource);
}

void MenuDesignerViewModel::search(const QString& text)
{
    if (text == m_searchText)
        return;
    // Kept even without a data source, so that the same text sent again does nothing.
    m_searchText = text;
    if (m_dataSource)
        m_dataSource->setSearchFilter(text);
    reload.send({});
}

void MenuDesignerViewModel::remove(const MenuItem& item)
{
    if (!m_dataSource)
        return;
    clearInspectorForDeletion.send({});
    m_dataSource->removeMenuItem(item);
    itemsChanged.send({});
    Log::info("[MenuDesignerViewModel] Removed menu item: '", item.title, "'");
}

void MenuDesignerViewModel::remove(const QList<MenuItem>& items)
{
    if (!m_dataSource || items.isEmpty())
        return;
    clearInspectorForDeletion.send({});
    m_dataSource->removeMenuItems(items);
    itemsChanged.send({});
    Log::info("[MenuDesignerViewModel] Batch removed ", items.size(), " menu items");
}

void MenuDesignerViewModel::reset(const MenuItem& item)
{
    // Without an id the item isn't stored, and without a template there is nothing to set it back
    // to.
    if (!m_dataSource || !item.id || !item.templateId)
        return;
    clearInspectorForDeletion.send({});
    const auto resetItem = m_dataSource->resetMenuItem(item);
    itemsChanged.send({});
    // A failed reset still redraws the rows, but nobody is told of a reset item.
    if (!resetItem)
        return;
    didResetMenuItem.send(*resetItem);
    Log::info("[MenuDesignerViewModel] Reset menu item to default: '", resetItem->title, "'");
}
