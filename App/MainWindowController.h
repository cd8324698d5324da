#pragma once

#include "App/MainTabViewController.h"

#include <QMainWindow>
#include <QTimer>

class QScrollArea;
class TabToolBar;

/// The main window with its toolbar. Closing only hides it: it comes back as it was left.
class MainWindowController : public QObject {
    Q_OBJECT
public:
    MainWindowController();
    ~MainWindowController() override;

    QMainWindow& window() { return m_window; }
    MainTabViewController& tabViewController() { return m_tabViewController; }

    void showWindow();
    void switchTab(MainTabViewController::Tab tab);
    void showPluginManager(const std::optional<QString>& pluginId);
    void showContextMenuOnboarding();

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* makeContents();
    void setupToolBar();
    void restoreFrame();
    void placeInMiddle();
    void saveFrame();
    /// A small screen at double scale has less room than the window would like.
    void limitToScreen();
    void fitOntoScreen();
    /// The window can come to another screen.
    void followScreen();
    /// The resolution can change, and panels come and go.
    void followRoom();
    /// Some window managers leave it as it was, because of the limits that it had until then.
    void maximizeAnew();

    MainTabViewController m_tabViewController;
    QMainWindow m_window;
    TabToolBar* m_toolBar;
    QScrollArea* m_contents = nullptr;
    QTimer m_frameSaving;
    QMetaObject::Connection m_screenWatch;
    bool m_hasFrame = false;
};
