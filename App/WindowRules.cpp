#include "App/WindowRules.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/WithdrawnWindow.h"

#include <algorithm>
#include <QApplication>
#include <QDialog>
#include <QEvent>
#include <QWindow>

namespace {

/// The icon in the panel is one of those without a window manager; it stays.
bool canBeHidden(const QWidget& window)
{
    return window.isVisible() && window.windowType() != Qt::Popup
        && !(window.windowFlags() & Qt::BypassWindowManagerHint);
}

}

WindowRules::WindowRules() { qApp->installEventFilter(this); }

bool WindowRules::isNormal(const QWidget& window)
{
    if (!window.isWindow() || window.windowFlags() & Qt::BypassWindowManagerHint)
        return false;
    const auto type = window.windowType();
    if (type != Qt::Window && type != Qt::Dialog)
        return false;
    const auto panels
        = { "QFileDialog", "QColorDialog", "QFontDialog", "QPageSetupDialog", "QPrintDialog" };
    return window.objectName() != QLatin1String(Alert::windowName)
        && std::none_of(panels.begin(), panels.end(),
            [&](const char* panel) { return window.inherits(panel); });
}

QList<QWidget*> WindowRules::openWindows() const
{
    QList<QWidget*> windows;
    for (const auto& window : m_usedWindows) {
        if (window && window->isVisible())
            windows << window;
    }
    return windows;
}

void WindowRules::hideAll(WayBack way)
{
    for (auto* window : QApplication::topLevelWidgets()) {
        if (!canBeHidden(*window) || window->isMinimized())
            continue;
        m_hiddenWindows << window;
        // A dialog that somebody waits for would end with its hiding, and window managers would
        // forget the normal size of a maximised window.
        if (way == WayBack::Taskbar || qobject_cast<QDialog*>(window) || window->isMaximized())
            window->setWindowState(window->windowState() | Qt::WindowMinimized);
        else
            window->hide();
    }
}

void WindowRules::showHidden()
{
    for (const auto& window : std::exchange(m_hiddenWindows, {})) {
        if (window && window->isMinimized())
            window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
        else if (window)
            // Those that only appear behind the one in use would ask for attention in the taskbar.
            DesktopWindows::activate(*window);
    }
}

void WindowRules::hideForGood()
{
    for (auto* window : QApplication::topLevelWidgets()) {
        if (!canBeHidden(*window))
            continue;
        // A dialog that somebody waits for would end with its hiding.
        if (qobject_cast<QDialog*>(window))
            withdraw(*window);
        else
            window->hide();
    }
}

bool WindowRules::eventFilter(QObject* watched, QEvent* event)
{
    const auto type = event->type();
    // MATE's window manager moves hidden windows up by their title bar. They would come back there,
    // the main window also after the next start.
    if (type == QEvent::Move && watched->isWindowType()
        && !static_cast<QWindow*>(watched)->isVisible())
        return true;
    if (type != QEvent::WindowActivate && type != QEvent::Hide)
        return false;
    auto* window = qobject_cast<QWidget*>(watched);
    if (!window || !window->isWindow())
        return false;
    if (type == QEvent::WindowActivate) {
        updateActivationPolicyForKeyWindow(*window);
    } else if (!event->spontaneous()) {
        // Looks at the windows when this one has gone.
        MainQueue::post(this, [this] { updateActivationPolicyAfterWindowClose(); });
    }
    return false;
}

void WindowRules::updateActivationPolicyForKeyWindow(QWidget& window)
{
    if (!isNormal(window))
        return;
    m_usedWindows.removeIf([&](const auto& used) { return !used || used == &window; });
    m_usedWindows.prepend(&window);
    m_policy = ActivationPolicy::Regular;
    Q_EMIT activated(&window);
}

void WindowRules::updateActivationPolicyAfterWindowClose()
{
    const auto isOpen = [this](QWidget* window) {
        // Minimised windows and those that the program has hidden are still open.
        return isNormal(*window) && (window->isVisible() || m_hiddenWindows.contains(window));
    };
    if (!std::ranges::any_of(QApplication::topLevelWidgets(), isOpen))
        m_policy = ActivationPolicy::Accessory;
}
