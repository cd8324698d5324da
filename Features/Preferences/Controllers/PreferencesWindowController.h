#pragma once

#include <QMainWindow>

class QStackedWidget;
class TabToolBar;

/// The window with the program's settings, one pane at a time.
class PreferencesWindowController : public QObject {
    Q_OBJECT
public:
    PreferencesWindowController();

    QWidget& window() { return m_window; }

    void showGeneralPane();
    void showAdvancedPane();
    void showAboutPane();

private:
    enum Pane { General, Advanced, About };

    void addPane(const QString& symbol, const QString& title, QWidget* contents);
    void showPane(Pane pane);

    QMainWindow m_window;
    TabToolBar* m_toolBar;
    QStackedWidget* m_panes;
};
