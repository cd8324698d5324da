#include "App/Menus/StatusMenuController.h"

#include "App/Menus/StatusBarMenuActionExecutor.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/WebsiteURL.h"
#include "Core/IPC/LostClick.h"
#include "Core/Plugins/PluginAvailabilityChecker.h"
#include "Core/UI/ApplicationShell.h"
#include "Core/UI/FileManagerMenu.h"
#include "Core/UI/MenuView.h"
#include "Core/Updates/UpdaterService.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Images/Pictures.h"

namespace {

constexpr int iconSize = 16;

/// The folder of a plugin's icon is in the database, which an opening menu doesn't read.
void preloadIcons(const QList<MenuItem>& items)
{
    for (const auto& item : items) {
        if (item.showIcon)
            IconLoader::loadIcon(item, iconSize);
    }
}

MenuEntry separator() { return { .kind = MenuEntry::Kind::Separator }; }

MenuEntry entry(const QString& title, std::function<void()> action, const QString& key = {})
{
    return {
        .title = title,
        .action = [action = std::move(action)](const MenuEntry&) { action(); },
        .keyEquivalent = key,
    };
}

/// An entry for what the application itself does.
template <class Show> MenuEntry shellEntry(const QString& title, Show show, const QString& key = {})
{
    return entry(
        title,
        [show] {
            if (auto* shell = ApplicationShell::current())
                show(*shell);
        },
        key);
}

MenuEntry pageEntry(const QString& title, const QString& address)
{
    auto page = entry(title, [address] { Workspace::shared().openURL(address); });
    page.isHidden = !WebsiteURL::isConfigured(address);
    return page;
}

void runLogged(const MenuItem& item, const ActionCompletion& completion)
{
    StatusBarMenuActionExecutor::shared().execute(item, [=](const Outcome<void>& outcome) {
        const auto error = errorAs<MenuActionError>(outcome.error());
        if (outcome)
            Log::info("[StatusMenu] Execution completed: ", item.title);
        else if (!error || error->reason != MenuActionError::Cancelled)
            Log::error("[StatusMenu] Execution failed: ", outcome.errorText());
        completion(outcome);
    });
}

}

StatusMenuController::StatusMenuController()
{
    loadMenuCache();
    setupMenu();
    DistributedNotificationCenter::shared()
        .observe(Notifications::settingDidChanged,
            [this](const Notification&) {
                Log::debug("[StatusMenu] Menu setting changed, reloading cache");
                loadMenuCache();
            })
        .disposedBy(m_disposeBag);
}

StatusMenuController::~StatusMenuController() { removeStatusItem(); }

void StatusMenuController::loadMenuCache()
{
    auto menu = MenuManager::shared().fetchTree(MenuLocation::statusBar);
    PluginAvailabilityChecker::removeRefused(menu);
    preloadIcons(menu.topLevel);
    for (const auto& items : menu.submenus)
        preloadIcons(items);
    m_menuBuilder.emplace(
        menu.submenus, this, [this](const MenuEntry& chosen) { onMenuItemAction(chosen); });
    Log::info("[StatusMenu] Menu cache loaded: ", menu.topLevel.size(), " top-level items, ",
        menu.submenus.size(), " submenu groups");
    m_cachedTopLevelMenuItems = std::move(menu.topLevel);
}

void StatusMenuController::setupMenu()
{
    MenuEntry help { .kind = MenuEntry::Kind::Submenu, .title = localized("帮助") };
    help.submenu = std::make_shared<Menu>();
    help.submenu->entries = {
        pageEntry(localized("使用说明"), WebsiteURL::docs("getting-started")),
        pageEntry(localized("常见问题"), WebsiteURL::docs("faq")),
        pageEntry(localized("问题反馈"), WebsiteURL::issues()),
        separator(),
        shellEntry(localized("关于"), [](ApplicationShell& shell) { shell.showAboutWindow(); }),
    };
    auto updates
        = entry(localized("检查更新..."), [] { UpdaterService::shared().checkForUpdates(); });
    updates.enabled = UpdaterService::shared().isConfigured();
    // Between the user's items and these.
    auto first = separator();
    first.isHidden = true;
    m_menu.entries = {
        first,
        shellEntry(
            localized("设置..."), [](ApplicationShell& shell) { shell.showPreferencesWindow(); },
            ","),
        shellEntry(localized("插件管理..."),
            [](ApplicationShell& shell) { shell.showPluginManagerWindow(); }),
        separator(),
        updates,
        help,
        separator(),
        entry(localized("重启 Finder"), [this] { onRestartFinder(); }),
        shellEntry(
            localized("退出"), [](ApplicationShell& shell) { shell.quit(); }, "q"),
    };
}

void StatusMenuController::showStatusItem()
{
    if (m_statusItem)
        return;
    auto icon = Pictures::icon("StatusBar");
    icon.setIsMask(true);
    m_statusItem = StatusIcon::shared().show(
        "Tevolta Pro", icon, "Tevolta Pro", [this](StatusIcon::Button button, const QPoint& point) {
            // The panel waits until this call returns, so the menu opens after it.
            MainQueue::post(this, [this, button, point] { statusBarButtonClicked(button, point); });
        });
}

void StatusMenuController::removeStatusItem() { m_statusItem.reset(); }

void StatusMenuController::statusBarButtonClicked(StatusIcon::Button button, const QPoint& point)
{
    if (button == StatusIcon::Button::Left) {
        if (auto* shell = ApplicationShell::current())
            shell->showMainWindow();
        Alert::bringOpenToFront();
        return;
    }
    if (std::exchange(m_isMenuOpen, true))
        return;
    Alert::bringOpenToFront();
    // A copy: the records may change while it is open.
    const auto chosen = MenuView::shared().popUp(Menu(currentMenu()), point);
    m_isMenuOpen = false;
    if (chosen && chosen->action)
        chosen->action(*chosen);
}

const Menu& StatusMenuController::currentMenu()
{
    rebuildMenu();
    return m_menu;
}

void StatusMenuController::rebuildMenu()
{
    removeDynamicMenuItems();
    if (!m_menuBuilder) {
        Log::error("[StatusMenu] StatusBarMenuBuilder not initialized");
        return;
    }
    const auto insert = [this](MenuEntry entry) {
        m_menu.entries.insert(m_dynamicMenuItems++, std::move(entry));
    };
    m_menuBuilder->askPluginsForTitles(m_cachedTopLevelMenuItems);
    for (const auto& item : m_cachedTopLevelMenuItems) {
        insert(m_menuBuilder->buildMenuItem(item));
        if (auto alternate = m_menuBuilder->buildAlternateForRoot(item))
            insert(std::move(*alternate));
    }
    m_menu.entries[m_dynamicMenuItems].isHidden = m_dynamicMenuItems == 0;
}

void StatusMenuController::removeDynamicMenuItems()
{
    m_menu.entries.remove(0, std::exchange(m_dynamicMenuItems, 0));
    m_menu.entries.first().isHidden = true;
}

void StatusMenuController::onMenuItemAction(const MenuEntry& entry)
{
    // The menu may have opened just before the last change to the item was stored.
    auto item = MenuManager::shared().fetch(entry.tag);
    if (!item) {
        Log::error("[StatusMenu] Menu item not found: ", entry.tag);
        tellLostClick(localized("菜单已经改变，请重新打开它。"));
        return;
    }
    if (entry.isAlternate)
        item->execPrivilege = ExecPrivilege::root;
    else if (item->isDynamic)
        // Questions and messages name what was chosen.
        item->title = entry.title;
    Log::info(
        "[StatusMenu] Executing menu item: ", item->title, ", action_type=", item->actionType);
    if (item->actionType == ActionType::script) {
        MenuActionExecutor::shared().executeMenuItem(*item, std::nullopt);
        return;
    }
    MenuActionExecutor::shared().askAndRun(*item, std::nullopt, runLogged);
}

void StatusMenuController::onRestartFinder()
{
    Log::info("[StatusMenu] Restarting Finder...");
    FileManagerMenu::restart([] { Log::info("[StatusMenu] Finder restarted"); });
}
