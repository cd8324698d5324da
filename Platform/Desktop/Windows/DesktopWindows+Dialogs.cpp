#include "Platform/Desktop/Windows/DesktopWindows.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <atomic>
#include <mutex>
#include <QApplication>
#include <QDialog>
#include <QPointer>
#include <QWindow>
#include <thread>

namespace {

/// The window itself, or the last of the dialogs that block it.
QWindow* frontDialog(QWindow* window)
{
    for (auto* dialog : QGuiApplication::topLevelWindows()) {
        if (dialog->isVisible() && dialog->isModal() && dialog->transientParent() == window)
            return frontDialog(dialog);
    }
    return window;
}

/// After a click on a blocked window Xfce's window manager leaves the keys there, or gives them
/// back to the dialog without Qt's notice. Either way nobody would hear them.
void keepKeysInDialogs()
{
    const auto takeKeys = [] {
        const auto display = XDisplay::ofApplication();
        auto* active = QGuiApplication::focusWindow();
        auto* front = active ? frontDialog(active) : nullptr;
        if (!display || front == active)
            return;
        // They may come from a question that has closed, and be meant for the next one by now.
        if (auto* next = DesktopWindows::latestInTurn())
            front = frontDialog(next);
        display->activate(xcb_window_t(front->winId()));
        display->tellFocus(xcb_window_t(front->winId()));
    };
    QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, qGuiApp,
        [takeKeys] { MainQueue::post(takeKeys); });
}

using Clock = std::chrono::steady_clock;

/// When a dialog has last gone from the screen.
std::atomic<Clock::time_point> latestClosing;
std::atomic<DesktopWindows::WindowId> closingPage;
std::atomic<Clock::time_point> latestMenu;

/// The one that is open for the owner's window.
const QDialog* openPanelOf(const QWidget& owner)
{
    for (const auto* widget : QApplication::topLevelWidgets()) {
        const auto* dialog = qobject_cast<const QDialog*>(widget);
        const auto* parent = dialog ? dialog->parentWidget() : nullptr;
        if (parent && parent->window() == owner.window() && dialog->isVisible())
            return dialog;
    }
    return nullptr;
}

void preparePanel(QDialog& dialog, QWidget* owner)
{
    WindowPlaces::fitOntoScreen(dialog);
    if (!owner)
        WindowPlaces::stepAside(dialog);
    else if (!owner->window()->isVisible())
        // It would lie in the corner of the screen.
        WindowPlaces::center(dialog);
    dialog.setWindowModality(owner ? Qt::WindowModal : Qt::NonModal);
    dialog.setProperty(DesktopWindows::staysInSightProperty, !owner);
    // A window that blocks the whole application lets only those through that belong to it.
    const auto* modal = QApplication::activeModalWidget();
    const bool isAllBlocked = modal && modal->windowModality() == Qt::ApplicationModal;
    const auto* parent = !owner && isAllBlocked ? modal : owner;
    // Otherwise the window's widgets would become windows of their own, too, and an overlay that
    // lets clicks through would catch them.
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);
    dialog.winId();
    dialog.windowHandle()->setTransientParent(parent ? parent->window()->windowHandle() : nullptr);
    StrayClicks::ignore(*dialog.windowHandle());
    QObject::connect(dialog.windowHandle(), &QWindow::visibleChanged, [](bool isVisible) {
        if (!isVisible)
            latestClosing = Clock::now();
    });
    static std::once_flag areKeysKept;
    std::call_once(areKeysKept, keepKeysInDialogs);
}

}

void DesktopWindows::openPanel(QDialog& dialog, QWidget* owner)
{
    // Two would block each other, and the one in front might be the one that hears nothing.
    if (const auto* earlier = owner ? openPanelOf(*owner) : nullptr) {
        const auto openNext = [&dialog, owner = QPointer(owner)] {
            MainQueue::post(&dialog, [&dialog, owner] {
                if (owner)
                    openPanel(dialog, owner);
            });
        };
        // Without an answer, too: together with the form that it belongs to.
        QObject::connect(earlier->windowHandle(), &QWindow::visibleChanged, &dialog, openNext,
            Qt::SingleShotConnection);
        return;
    }
    preparePanel(dialog, owner);
    AwaitedDialogs::didOpen(dialog);
    open(dialog);
}

void DesktopWindows::openPanelWithoutKeys(QDialog& dialog)
{
    afterMenus([dialog = QPointer(&dialog)] {
        if (!dialog)
            return;
        preparePanel(*dialog, nullptr);
        openWithoutKeys(*dialog);
    });
}

void DesktopWindows::afterMenus(std::function<void()> task)
{
    const auto* menu = QApplication::activePopupWidget();
    if (!menu)
        return task();
    // It may be a part of another one.
    const auto lookAgain
        = [task = std::move(task)] { MainQueue::post([task] { afterMenus(task); }); };
    QObject::connect(
        menu->windowHandle(), &QWindow::visibleChanged, qApp, lookAgain, Qt::SingleShotConnection);
}

void DesktopWindows::noteClosing(WindowId window)
{
    closingPage = window;
    latestClosing = Clock::now();
}

DesktopWindows::WindowId DesktopWindows::latestClosingPage() { return closingPage; }

void DesktopWindows::noteClosedMenu() { latestMenu = Clock::now(); }

void DesktopWindows::awaitScreenBehindClosed()
{
    // Some desktops let it fade away, and then the programs behind it draw their windows anew.
    constexpr auto longestFading = std::chrono::milliseconds(300);
    if (!MainQueue::isCurrent())
        std::this_thread::sleep_until(
            std::max(latestClosing.load(), latestMenu.load()) + longestFading);
}

std::chrono::milliseconds DesktopWindows::timeForReturnOfKeys()
{
    return std::chrono::duration_cast<std::chrono::milliseconds>(
        latestClosing.load() + longestReturnOfKeys - Clock::now());
}
