#include "Features/Preferences/Controllers/PreferencesWindowController.h"

#include "Platform/Base/Localized.h"

#include <QShortcut>

PreferencesWindowController::PreferencesWindowController()
{
    m_window.setWindowTitle(localized("设置"));
    m_window.setContextMenuPolicy(Qt::NoContextMenu);
    m_window.setCentralWidget(m_viewController.view());
    // There is nothing to confirm, as in the settings of other programs.
    new QShortcut(Qt::Key_Escape, &m_window, &m_window, &QWidget::close);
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
