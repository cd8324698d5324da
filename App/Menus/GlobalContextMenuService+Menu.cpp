/*
 * Builds the menu for one click and carries out what is chosen from it. The user's entries lead to
 * executeMenuItem, which looks the item up again and runs it with m_cachedMenuContext. The system
 * entry leads to replayClick, which posts the click anew for the file manager. That press comes by
 * our own tap again, so replayClick sets m_ownPress, which handleEvent reads to let it through.
 */
#include "App/Menus/GlobalContextMenuService.h"

#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuManager.h"
#include "Core/IPC/LostClick.h"
#include "Core/Plugins/PluginAvailabilityChecker.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/TextColumns.h"
#include "Platform/Desktop/Input/InputPoster.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <algorithm>
#include <QFileInfo>

using namespace std::chrono_literals;

namespace {

constexpr int iconSize = 16;
/// Our own menu has let go of the pointer by then.
constexpr auto closingTime = 100ms;

QString nameOf(const QString& path)
{
    // A path that ends in a slash, such as the root folder, has no file name and is shown whole.
    const auto name = QFileInfo(path).fileName();
    return name.isEmpty() ? path : name;
}

/// As many as the heading has room for. The menu shortens a longer one in its middle, where two
/// names would become one.
QStringList firstNames(const QStringList& paths)
{
    constexpr int mostNames = 3;
    constexpr qsizetype room = 60;
    QStringList names;
    qsizetype width = 0;
    // The minimum is needed because first() must not be asked for more than the list holds.
    for (const auto& path : paths.first(std::min<qsizetype>(paths.size(), mostNames))) {
        const auto name = PlainText::isolated(nameOf(path));
        width += textColumns(name);
        // The first name stays however wide it is, so the heading is never without one. Names of
        // 30, 25 and 10 columns add up to 30, 55 and 65: the third is over 60 and left out. The
        // commas between them are not counted.
        if (!names.isEmpty() && width > room)
            break;
        names.append(name);
    }
    return names;
}

}

Menu GlobalContextMenuService::buildMenu(const MenuContext& context, MenuTrigger trigger)
{
    const MenuEntry separator { .kind = MenuEntry::Kind::Separator };
    const bool isRightClick = trigger == MenuTrigger::RightClick;
    const auto position = m_settings.systemMenuPosition;

    Menu menu;
    addHeaderItems(menu, context);
    // The system entry always replays a right click, so it is offered only in the menu that took
    // the place of one.
    if (isRightClick && position == SystemMenuPosition::Top)
        menu.entries << makeSystemMenuItem() << separator;

    auto tree = MenuManager::shared().fetchTree(MenuLocation::context);
    PluginAvailabilityChecker::removeRefused(tree);
    // These names refer into the tree, so refused plugins have to be removed before and the tree
    // must stay as it is while the menu is built.
    const auto& [items, submenus] = tree;
    const MenuBuilder builder(
        submenus, this, [this](const MenuEntry& entry) { executeMenuItem(entry); });
    int added = 0;
    for (const auto& item : items) {
        // The builder may give no entry for an item; such an item is left out and not counted.
        if (auto entry = builder.buildMenuItem(item, &context)) {
            menu.entries.append(std::move(*entry));
            ++added;
        }
    }
    Log::debug("[GlobalContextMenu] Built ", added, "/", items.size(), " menu items");

    // The count covers the user's own items only, so a heading alone doesn't keep this line away.
    if (added == 0 && position == SystemMenuPosition::None)
        menu.entries.append({ .title = localized("无可用菜单"), .enabled = false });
    if (isRightClick && position == SystemMenuPosition::Bottom)
        menu.entries << separator << makeSystemMenuItem();
    return menu;
}

void GlobalContextMenuService::addHeaderItems(Menu& menu, const MenuContext& context)
{
    QString title;
    if (const auto& selected = context.selectedItems; !selected.isEmpty()) {
        const auto names = firstNames(selected);
        // The number is that of the whole selection, not of the rest: with 5 files and 3 names
        // shown it is 5. It is left out when all names fit.
        const auto others
            = selected.size() > names.size() ? localized("等 %d 项", selected.size()) : QString();
        title = localized("已选：%@", names.join(", ") + others);
    } else if (context.currentDirectory) {
        title = localized("位置：%@", nameOf(*context.currentDirectory));
    } else {
        // With neither files nor a folder there is no heading, and no separator that would stand
        // alone at the top.
        return;
    }
    menu.entries.append({ .title = title, .enabled = false, .isHeader = true });
    menu.entries.append({ .kind = MenuEntry::Kind::Separator });
}

MenuEntry GlobalContextMenuService::makeSystemMenuItem()
{
    return {
        .title = localized("系统右键菜单"),
        .image = IconLoader::loadIconByType(
            IconType::sfSymbol, QStringLiteral("macwindow"), std::nullopt, {}, iconSize),
        .action = [this](const MenuEntry&) { showSystemContextMenu(); },
    };
}

void GlobalContextMenuService::showSystemContextMenu()
{
    // showMenu sets the location before any menu opens, so it is that of the click this menu
    // belongs to.
    if (!m_lastMouseLocation) {
        Log::warning("[GlobalContextMenu] No mouse location saved");
        return;
    }
    Log::info("[GlobalContextMenu] Triggering system context menu");
    replayClick(*m_lastMouseLocation, MenuTrigger::RightClick);
}

void GlobalContextMenuService::replayClick(const QPoint& point, MenuTrigger trigger)
{
    // The wait is bound to this object, and the point and trigger are copied, since the caller has
    // returned by the time it ends.
    MainQueue::postAfter(this, closingTime, [=, this] {
        using Kind = InputPoster::Record::Kind;
        const int button = trigger == MenuTrigger::RightClick ? rightButton : middleButton;
        auto& input = InputPoster::shared();
        // After a long press, as on a touchpad, the button may still be down.
        if (input.isHeld(button)) {
            // Tries again after another closingTime, as often as it takes until the button is up.
            // The point stays that of the first click.
            replayClick(point, trigger);
            return;
        }
        const bool isPosted = input.post({
            { .kind = Kind::ButtonDown, .button = button, .point = point },
            { .kind = Kind::ButtonUp, .button = button, .point = point },
        });
        if (!isPosted)
            return;
        // The tap asks about the press later, on this thread.
        if (m_isEnabled && m_settings.buttons().contains(button))
            m_ownPress = QDeadlineTimer(2 * PointerTap::longestAnswer);
        Log::debug("[GlobalContextMenu] Click passed on to the file manager");
    });
}

void GlobalContextMenuService::executeMenuItem(const MenuEntry& entry)
{
    // The entry carries only the id. The item is fetched again because the menu may have been
    // changed while it was open; if it is gone, the user is told and nothing runs.
    const auto item = MenuManager::shared().fetch(entry.tag);
    if (!item) {
        Log::error("[GlobalContextMenu] Invalid menu item id: ", entry.tag);
        tellLostClick(localized("菜单已经改变，请重新打开它。"));
        return;
    }
    Log::info("[GlobalContextMenu] Executing menu item: ", item->title,
        ", actionType=", item->actionType);
    // openMenu sets the context before the menu pops up and clears it after the action has
    // returned, so it has to be handed over here. The title is copied for the callback, which may
    // outlive the item.
    MenuActionExecutor::shared().executeMenuItem(*item, m_cachedMenuContext.value_or(MenuContext()),
        [title = item->title](const Outcome<void>& outcome) {
            if (outcome)
                Log::info("[GlobalContextMenu] Execution completed: ", title);
            else
                Log::error("[GlobalContextMenu] Execution failed: ", outcome.errorText());
        });
}
