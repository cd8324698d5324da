#pragma once

#include <functional>
#include <QMenu>

/// The Window menu with a list of the open windows.
class WindowMenu : public QMenu {
    Q_OBJECT
public:
    using OpenWindows = std::function<QList<QWidget*>()>;

    /// `openWindows` answers the ordinary windows, the last used one first.
    explicit WindowMenu(OpenWindows openWindows);

private:
    void listWindows();
    void minimize();
    void zoom();
    void bringAllToFront();

    OpenWindows m_openWindows;
    QList<QAction*> m_windowEntries;
};
