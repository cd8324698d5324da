#include "App/AppDelegate.h"

#include "App/MainWindowController.h"
#include "Core/Data/Preferences.h"
#include "Core/UI/RemoteProgress.h"
#include "Features/About/AboutView.h"
#include "Features/Preferences/Controllers/PreferencesWindowController.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Panel/StatusIcon.h"
#include "Platform/Desktop/Windows/EscapeKey.h"

#include <QLayout>
#include <QMenuBar>
#include <QShortcut>
#include <QVBoxLayout>

void AppDelegate::showMainWindow()
{
    if (!m_hasEnteredMainUI)
        return;
    openMainWindow([this](MainWindowController& controller) {
        controller.showWindow();
        activate(controller.window());
        RemoteProgress::shared().bringBack();
    });
}

void AppDelegate::showPluginManagerWindow(const std::optional<QString>& pluginId)
{
    if (!m_hasEnteredMainUI)
        return;
    openMainWindow([this, &pluginId](MainWindowController& controller) {
        controller.showWindow();
        controller.showPluginManager(pluginId);
        activate(controller.window());
    });
}

void AppDelegate::openMainWindow(const std::function<void(MainWindowController&)>& open)
{
    try {
        open(mainWindowController());
    } catch (const std::exception& error) {
        // The menu in the file manager may well work without it.
        Log::error("[AppDelegate] The main window can't be opened: ", error);
        Alert::tell(nullptr, localized("窗口无法打开"), errorText(error), Alert::Style::Critical);
    }
}

void AppDelegate::showPreferencesWindow()
{
    showPreferences(&PreferencesWindowController::showGeneralPane);
}

void AppDelegate::showAdvancedPreferences()
{
    showPreferences(&PreferencesWindowController::showAdvancedPane);
}

void AppDelegate::showDataPreferences()
{
    showPreferences(&PreferencesWindowController::showDataPane);
}

void AppDelegate::showAboutWindow()
{
    showPreferences(&PreferencesWindowController::showAboutPane);
}

void AppDelegate::showPreferences(void (PreferencesWindowController::*showPane)())
{
    if (!m_hasEnteredMainUI)
        return;
    (preferencesWindowController().*showPane)();
    activate(preferencesWindowController().window());
}

void AppDelegate::removeMenuItem(const MenuItem& item)
{
    mainWindowController().tabViewController().removeMenuItem(item);
}

void AppDelegate::replayOnboarding()
{
    if (!m_hasEnteredMainUI)
        return;
    showMainWindow();
    mainWindowController().showContextMenuOnboarding();
}

MainWindowController& AppDelegate::mainWindowController()
{
    if (!m_mainWindowController) {
        m_mainWindowController = std::make_unique<MainWindowController>();
        auto& window = m_mainWindowController->window();
        for (const auto& menu : m_menus)
            window.menuBar()->addMenu(menu.get());
        auto* openMenu = new QShortcut(Qt::Key_F10, &window);
        connect(openMenu, &QShortcut::activated, &window, [this, &window] {
            window.menuBar()->setActiveAction(m_menus.front()->menuAction());
            m_menus.front()->setActiveAction(m_menus.front()->actions().first());
        });
    }
    return *m_mainWindowController;
}

PreferencesWindowController& AppDelegate::preferencesWindowController()
{
    if (!m_preferencesWindowController)
        m_preferencesWindowController = std::make_unique<PreferencesWindowController>();
    return *m_preferencesWindowController;
}

void AppDelegate::activate(QWidget& window)
{
    m_windowRules.showHidden();
    DesktopWindows::activateCentered(window);
}

void AppDelegate::showAboutPanel()
{
    if (!m_aboutPanel) {
        m_aboutPanel = std::make_unique<QWidget>(nullptr, Qt::Dialog);
        m_aboutPanel->setWindowTitle(localized("关于 Tevolta Pro"));
        auto* layout = new QVBoxLayout(m_aboutPanel.get());
        layout->setContentsMargins(0, 0, 0, 0);
        layout->setSizeConstraint(QLayout::SetFixedSize);
        auto* contents = new AboutView;
        contents->setMinimumWidth(320);
        layout->addWidget(contents);
        closeWithEscape(*m_aboutPanel);
    }
    activate(*m_aboutPanel);
}

void AppDelegate::hide()
{
    const bool hasIcon
        = Preferences::showStatusBarIcon.value() && StatusIcon::shared().hasPanel().value();
    m_windowRules.hideAll(hasIcon ? WindowRules::WayBack::OurIcon : WindowRules::WayBack::Taskbar);
}

void AppDelegate::hideOthers() { m_minimizedOthers += DesktopWindows::minimizeOthers(); }

void AppDelegate::showAll()
{
    DesktopWindows::restore(std::exchange(m_minimizedOthers, {}));
    m_windowRules.showHidden();
    if (const auto windows = m_windowRules.openWindows(); !windows.isEmpty())
        DesktopWindows::activate(*windows.first());
}
