/*
 * Builds the context menu and carries out its commands. One table, newItems(), serves both the
 * entries under the first submenu and the defaults of the item that such an entry creates, so the
 * two can't disagree. A new item goes from defaultMenuItem() to the data source, and what that
 * returns is shown and then offered for naming. A reset is first confirmed and then sent to the
 * view model.
 */
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerOutline.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"

#include <QMenu>

namespace {

/// What a menu can be given without the library.
struct NewItem {
    QString actionType;
    // The text of the menu entry, while title is what the new item is called.
    QString command;
    QString title;
    // Names a built-in icon; when empty, the item's icon fields are left alone.
    QString picture;
};

QList<NewItem> newItems(MenuDisplayType menu)
{
    const auto asCalled = [](const QString& actionType, const QString& title, const char* picture) {
        return NewItem { actionType, title, title, picture };
    };
    QList<NewItem> items {
        asCalled(ActionType::newFile, localized("新建文件"), "NewFile"),
        asCalled(ActionType::copyTo, localized("复制到..."), "CopyTo"),
        asCalled(ActionType::moveTo, localized("移动到..."), "MoveTo"),
        asCalled(ActionType::openFolder, localized("打开文件夹"), "FavoriteFolder"),
        asCalled(ActionType::openWith, localized("打开方式..."), "OpenWith"),
        // The library's group has the same name, but in English it is a plural.
        { ActionType::script, localized(QString("inspector.脚本"), Fallback { "脚本" }),
            localized("自定义脚本"), "CustomScript" },
        { ActionType::submenu, localized("子菜单"), localized("菜单分组"), "Folder" },
        { ActionType::separator, localized("分隔线"), "---", {} },
    };
    // The others work with files, which the panel's menu hasn't got.
    static const QSet<QString> withoutFiles { ActionType::openFolder, ActionType::script,
        ActionType::submenu, ActionType::separator };
    // Leaves four of the eight: folder, script, submenu and separator.
    if (menu == MenuDisplayType::StatusBarMenu)
        items.removeIf([](const NewItem& item) { return !withoutFiles.contains(item.actionType); });
    return items;
}

}

std::unique_ptr<QMenu> MenuDesignerView::makeContextMenu()
{
    // A copy of the record, empty when no row was clicked. The actions capture copies of their
    // own, since they run after this method has returned.
    const auto clicked = menuItem(m_outline->clickedRow());
    auto menu = std::make_unique<QMenu>(this);
    auto* additions = menu->addMenu(localized("添加"));
    for (const auto& item : newItems(m_menuType)) {
        additions->addAction(item.command, this, [this, clicked, type = item.actionType] {
            // Once the clicked row is selected, createMenuItem() places the new item by it; after
            // a click on empty space the present selection decides.
            if (clicked)
                select({ *clicked->id });
            createMenuItem(type);
        });
    }
    menu->addSeparator();
    // The record can be read unchecked because the entry is disabled when there is none.
    menu->addAction(localized("移除"), this, [this, clicked] { remove(*clicked); })
        ->setEnabled(clicked.has_value());
    menu->addSeparator();
    menu->addAction(localized("重置"), this, [this, clicked] { confirmReset(*clicked); })
        ->setEnabled(clicked && clicked->templateId);
    return menu;
}

void MenuDesignerView::remove(const MenuItem& item)
{
    // With rows 2 and 5 selected, a click on 5 removes both, and a click on 7 removes that one
    // alone.
    if (selectedIds().contains(*item.id))
        removeSelection();
    else
        removeItems({ item });
}

void MenuDesignerView::confirmReset(const MenuItem& item)
{
    const Alert question {
        .message = localized("重置为默认设置？"),
        .detail = localized(
            "将「%@」恢复为默认配置，你对它做的修改会被覆盖（在菜单中的位置和启用状态保留）。",
            PluginTitleLocalizer::shared().localizedTitle(item)),
        .style = Alert::Style::Warning,
        .buttons = { localized("重置"), localized("取消") },
        .warnsOfLoss = true,
    };
    // Keeps the id and reads the record again on the answer, as it may have changed or gone
    // meanwhile. Button 0 is the first in the list above.
    question.ask(this, [this, id = *item.id](int button) {
        const auto item = dataSource()->menuItem(id);
        if (button == 0 && item)
            m_viewModel.resetMenuItemToDefault.send(*item);
    });
}

void MenuDesignerView::createMenuItem(const QString& actionType)
{
    if (!dataSource())
        return;
    const auto item = defaultMenuItem(actionType);
    const auto selected = selectedMenuItem();
    // A selected group takes the new item inside, any other selected item gets it right behind,
    // and without a selection it is added with no parent.
    const auto stored = !selected || selected->isSubmenu()
        ? dataSource()->addMenuItem(item, selected)
        : dataSource()->insertMenuItemAfter(item, *selected);
    if (!stored)
        return;
    showPlaced({ *stored });
    // The rows have been reloaded by now, so the new item can be found when its name is asked for.
    if (!stored->isSeparator())
        m_viewModel.nameWanted.send(*stored->id);
    Log::info("[MenuDesignerView] Created menu item of type '", actionType, "': ", item.title);
}

MenuItem MenuDesignerView::defaultMenuItem(const QString& actionType) const
{
    // The iterator below points into this list, so the list needs a name that outlives the lookup.
    // The type must be one that this menu offers: copyTo, for instance, isn't among those of the
    // status bar.
    const auto all = newItems(m_menuType);
    const auto kind = std::ranges::find(all, actionType, &NewItem::actionType);
    Q_ASSERT(kind != all.end());
    MenuItem item(kind->title, actionType, menuLocation(m_menuType));
    if (!kind->picture.isEmpty()) {
        item.iconType = IconType::builtin;
        item.iconPath = kind->picture;
    }
    // Shown on a folder's empty space, too, where new files are made.
    if (actionType == ActionType::newFile || actionType == ActionType::openFolder)
        item.showOnFiles = item.showOnFolders = false;
    // An empty file suits every extension that the user may give it.
    if (actionType == ActionType::newFile)
        item.actionTarget = "Text.txt";
    // Whoever sees the folder, the application or the file needs no notification over it.
    if (actionType == ActionType::newFile || actionType == ActionType::openFolder
        || actionType == ActionType::openWith)
        item.notifyType = NotifyType::none;
    return item;
}
