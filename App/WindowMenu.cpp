#include "App/WindowMenu.h"

#include "Core/UI/RemoteProgress.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <QApplication>
#include <QPointer>
#include <QWidget>

WindowMenu::WindowMenu(OpenWindows openWindows)
    : QMenu(localized("窗口"))
    , m_openWindows(std::move(openWindows))
{
    addAction(localized("最小化"), QKeySequence("Ctrl+M"), this, &WindowMenu::minimize);
    addAction(localized("缩放"), this, &WindowMenu::zoom);
    addSeparator();
    addAction(localized("前置全部窗口"), this, &WindowMenu::bringAllToFront);
    connect(this, &QMenu::aboutToShow, this, &WindowMenu::listWindows);
}

void WindowMenu::listWindows()
{
    qDeleteAll(m_windowEntries);
    m_windowEntries.clear();
    m_windowEntries << addSeparator();
    for (auto* window : m_openWindows()) {
        auto* entry = addAction(PlainText::buttonTitle(window->windowTitle()));
        entry->setCheckable(true);
        entry->setChecked(window->isActiveWindow());
        connect(entry, &QAction::triggered, this, [window = QPointer(window)] {
            if (window)
                DesktopWindows::activate(*window);
        });
        m_windowEntries << entry;
    }
}

void WindowMenu::minimize()
{
    if (const auto windows = m_openWindows(); !windows.isEmpty())
        windows.first()->showMinimized();
}

void WindowMenu::zoom()
{
    const auto windows = m_openWindows();
    if (windows.isEmpty() || windows.first()->minimumSize() == windows.first()->maximumSize())
        return;
    windows.first()->setWindowState(windows.first()->windowState() ^ Qt::WindowMaximized);
}

void WindowMenu::bringAllToFront()
{
    const auto windows = m_openWindows();
    for (auto window = windows.rbegin(); window != windows.rend(); ++window) {
        if (!(*window)->isMinimized())
            DesktopWindows::activate(**window);
    }
    RemoteProgress::shared().bringBack();
    // Questions and progress panels would stay hidden behind the larger ones.
    for (auto* window : QApplication::topLevelWidgets()) {
        const bool isOpen = window->isVisible() && !window->isMinimized();
        if (isOpen && window->windowType() == Qt::Dialog)
            window->raise();
    }
}
