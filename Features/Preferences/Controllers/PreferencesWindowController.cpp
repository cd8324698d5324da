#include "Features/Preferences/Controllers/PreferencesWindowController.h"

#include "Platform/Base/Localized.h"

PreferencesWindowController::PreferencesWindowController()
{
    m_window.setWindowTitle(localized("设置"));
    m_window.setContextMenuPolicy(Qt::NoContextMenu);
    m_window.setCentralWidget(m_viewController.view());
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

void PreferencesWindowController::showAboutPane()
{
    m_viewController.switchToTab(PreferencesViewController::About);
}
