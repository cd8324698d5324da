#include "Features/Preferences/Controllers/PreferencesWindowController.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Windows/EscapeKey.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"

PreferencesWindowController::PreferencesWindowController()
{
    m_window.setWindowTitle(localized("设置"));
    m_window.setContextMenuPolicy(Qt::NoContextMenu);
    m_window.setCentralWidget(m_viewController.view());
    // There is nothing to confirm, as in the settings of other programs.
    closeWithEscape(m_window);
    // The highest pane finds room below the tabs, so that these stay under the pointer.
    showAdvancedPane();
    WindowPlaces::center(m_window);
    showGeneralPane();
}

void PreferencesWindowController::showGeneralPane()
{
    m_viewController.switchToTab(PreferencesViewController::General);
}

void PreferencesWindowController::showAdvancedPane()
{
    m_viewController.switchToTab(PreferencesViewController::Advanced);
}

void PreferencesWindowController::showDataPane()
{
    m_viewController.switchToTab(PreferencesViewController::Data);
}

void PreferencesWindowController::showAboutPane()
{
    m_viewController.switchToTab(PreferencesViewController::About);
}
