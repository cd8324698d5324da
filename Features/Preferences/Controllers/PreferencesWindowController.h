/*
 * Owns the settings window and the controller of its panes, and turns a call for a pane into a
 * switch of tabs.
 */
#pragma once

#include "Features/Preferences/Controllers/PreferencesViewController.h"

#include <QMainWindow>

/// The window with the program's settings.
class PreferencesWindowController : public QObject {
    Q_OBJECT
public:
    PreferencesWindowController();

    QWidget& window() { return m_window; }
    PreferencesViewController& viewController() { return m_viewController; }

    void showGeneralPane();
    void showAdvancedPane();
    void showDataPane();
    void showAboutPane();

private:
    QMainWindow m_window;
    // Must stay below m_window: its constructor already puts a toolbar into that window.
    PreferencesViewController m_viewController { m_window };
};
