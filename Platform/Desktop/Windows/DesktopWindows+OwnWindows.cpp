#include "Platform/Desktop/Windows/DesktopWindows.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <QApplication>
#include <QCursor>
#include <QDialog>
#include <QScreen>
#include <QWindow>

namespace {

/// Decides it for the next time that the window appears.
void setTakesKeys(QWidget& window, bool takesKeys)
{
    window.setAttribute(Qt::WA_ShowWithoutActivating, !takesKeys);
    // The attribute is heard only before the window is made.
    if (auto* handle = window.windowHandle())
        handle->setProperty("_q_showWithoutActivating", !takesKeys);
}

/// Xfce's window manager gives the keys to each window that opens to block another one. So it does
/// that only when the user comes back to the other.
void blockOwnerOnReturn(QWidget& window)
{
    const auto* owner = window.windowHandle() ? window.windowHandle()->transientParent() : nullptr;
    if (!owner || window.windowModality() != Qt::WindowModal)
        return;
    window.setWindowModality(Qt::NonModal);
    auto* wait = new QObject(&window);
    QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, wait,
        [&window, wait, owner](const QWindow* active) {
            if (active != owner)
                return;
            delete wait;
            const bool isOpen = window.isVisible();
            window.hide();
            window.setWindowModality(Qt::WindowModal);
            if (isOpen)
                DesktopWindows::activate(window);
        });
}

/// GNOME puts a window that comes without the keys behind the one in use, and tells the user that
/// it "is ready". There may be a failure in it, or work that has only begun.
class GnomeFront : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        const auto& window = *static_cast<QWindow*>(watched);
        if (event->type() != QEvent::Expose || !window.isExposed())
            return false;
        const auto display = XDisplay::ofApplication();
        const auto id = xcb_window_t(window.winId());
        const auto attention = display->atom("_NET_WM_STATE_DEMANDS_ATTENTION");
        constexpr quint32 remove = 0;
        display->raise(id);
        display->request(id, "_NET_WM_STATE", { remove, attention });
        watched->removeEventFilter(this);
        deleteLater();
        return false;
    }
};

bool isOnGnome()
{
    const auto display = XDisplay::ofApplication();
    return display && display->nameOfWindowManager() == "GNOME Shell";
}

void stayInFrontOnGnome(QWidget& window)
{
    if (window.isVisible() || !isOnGnome())
        return;
    window.winId();
    window.windowHandle()->installEventFilter(new GnomeFront(&window));
}

void showWithoutKeys(QWidget& window)
{
    setTakesKeys(window, false);
    blockOwnerOnReturn(window);
    stayInFrontOnGnome(window);
    // New windows are in front by themselves. Some window managers answer the wish to be there with
    // the keys.
    window.show();
}

/// Nobody goes on to another window sooner after a click.
constexpr std::chrono::milliseconds timeToGoOn(150);

/// The window manager needs no longer than this for what it is told, even when it is busy.
constexpr std::chrono::milliseconds busyWindowManager(150);

void askForAttention(QWidget& window)
{
    if (isOnGnome())
        return;
    // Qt doesn't let a window ask that seems to have the keys, until it hears who has them.
    MainQueue::postAfter(&window, busyWindowManager, [&window] { QApplication::alert(&window); });
}

/// A busy program tells only a moment later that something was typed in its window. Nobody who
/// waits for the answer notices that moment.
bool isPerhapsTyping(const XDisplay& display, xcb_timestamp_t timeOfAnswer)
{
    constexpr std::chrono::milliseconds busyProgram(100);
    return display.timeSinceAnyInput() < busyProgram
        && std::chrono::milliseconds(display.time() - timeOfAnswer) < busyProgram;
}

/// The user may go to another window in the very moment in which this one opens. So it asks for the
/// keys only when the window manager has done all that came before that time.
void takeKeysAsOf(xcb_timestamp_t time, QWidget& window, UserRequest::Clock::duration longestWait,
    std::chrono::milliseconds pause, int tries)
{
    MainQueue::postAfter(&window, pause, [=, &window] {
        const auto display = XDisplay::open();
        if (!display || !window.isVisible() || window.isActiveWindow())
            return;
        if (tries == 0 || !UserRequest::isAwaited(longestWait))
            return askForAttention(window);
        if (!window.windowHandle()->isExposed() || isPerhapsTyping(*display, time))
            return takeKeysAsOf(time, window, longestWait, pause, tries - 1);
        const auto timeOfNextTry = display->time();
        display->activateAsOf(time, xcb_window_t(window.winId()));
        // A window that has closed since may have left the keys to another one.
        constexpr int triesInSight = 3;
        takeKeysAsOf(timeOfNextTry, window, longestWait, busyWindowManager,
            std::min(tries - 1, triesInSight));
    });
}

void showAndTakeKeys(QWidget& window, UserRequest::Clock::duration longestWait)
{
    const auto display = XDisplay::open();
    if (!display || !XDisplay::ofApplication())
        return DesktopWindows::activate(window);
    const auto time = display->time();
    showWithoutKeys(window);
    constexpr std::chrono::milliseconds pause(20);
    constexpr int tries = 100;
    takeKeysAsOf(time, window, longestWait, pause, tries);
}

/// The second one of a double click on a menu entry falls on the window below the menu, and brings
/// that in front of the answer before anybody has seen it.
void bringBackFromBehind(QWidget& window, UserRequest::Clock::time_point request)
{
    MainQueue::postAfter(&window, StrayClicks::unreadTime, [&window, request] {
        const bool isBehind = window.isVisible() && !window.isActiveWindow();
        const bool isNextAnswerThere = qobject_cast<QDialog*>(QApplication::activeWindow());
        if (isBehind && !isNextAnswerThere && UserRequest::isFollowedByDoubleClick(request))
            DesktopWindows::activate(window);
    });
}

/// Then nobody else can use the keys.
bool blocksActiveWindow(const QWidget& window)
{
    const auto* active = QGuiApplication::focusWindow();
    return window.isModal() && active && window.windowHandle()
        && window.windowHandle()->transientParent() == active;
}

/// Where the user is at work.
const QScreen& currentScreen()
{
    const auto* active = QGuiApplication::focusWindow();
    const auto* screen = active ? active->screen() : QGuiApplication::screenAt(QCursor::pos());
    return screen ? *screen : *QGuiApplication::primaryScreen();
}

void moveToCenter(QWidget& window)
{
    QRect geometry({}, window.frameGeometry().size());
    geometry.moveCenter(currentScreen().availableGeometry().center());
    window.move(geometry.topLeft());
}

void center(QWidget& window)
{
    if (window.testAttribute(Qt::WA_Moved))
        return;
    window.adjustSize();
    moveToCenter(window);
}

/// Of a window that was on a screen which has been unplugged, window managers leave an edge in
/// sight.
void bringBack(QWidget& window)
{
    constexpr QSize handle(100, 10);
    const QRect title(window.pos(), QSize(window.width(), handle.height()));
    const auto canBeTaken = [&](const QScreen* screen) {
        return screen->geometry().intersected(title).width()
            >= std::min(handle.width(), title.width());
    };
    if (!window.isMaximized() && std::ranges::none_of(QGuiApplication::screens(), canBeTaken))
        moveToCenter(window);
}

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
        display->activate(xcb_window_t(front->winId()));
        display->tellFocus(xcb_window_t(front->winId()));
    };
    QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, qGuiApp,
        [takeKeys] { MainQueue::post(takeKeys); });
}

using Clock = std::chrono::steady_clock;
/// When a dialog has last gone from the screen.
std::atomic<Clock::time_point> latestClosing;

/// Its buttons would lie below the edge of a small screen.
void fitOnScreen(QWidget& window)
{
    const auto fitting = window.size().boundedTo(DesktopWindows::roomOn(*window.screen()));
    // One without a size of its own gets that of its contents.
    if (window.testAttribute(Qt::WA_Resized) && fitting != window.size())
        window.resize(fitting);
}

/// Window managers put every small window in the middle of the screen, and one would hide another
/// of its size: two copies that are under way, or two failures.
void stepAside(QDialog& dialog)
{
    if (!dialog.testAttribute(Qt::WA_Resized))
        dialog.adjustSize();
    const auto& screen = currentScreen();
    const QDialog* last = nullptr;
    for (const auto* widget : QApplication::topLevelWidgets()) {
        const auto* other = qobject_cast<const QDialog*>(widget);
        if (other && other != &dialog && other->isVisible() && other->screen() == &screen
            && other->size() == dialog.size() && (!last || last->y() < other->y()))
            last = other;
    }
    if (!last)
        return;
    constexpr QPoint step(30, 30);
    const QRect place(last->pos() + step, last->frameGeometry().size());
    if (screen.availableGeometry().contains(place))
        dialog.move(place.topLeft());
}

void preparePanel(QDialog& dialog, QWidget* owner)
{
    fitOnScreen(dialog);
    if (!owner)
        stepAside(dialog);
    dialog.setWindowModality(owner ? Qt::WindowModal : Qt::NonModal);
    // One that blocks the whole application lets only those through that belong to it.
    const auto* modal = QApplication::activeModalWidget();
    const bool isAllBlocked = modal && modal->windowModality() == Qt::ApplicationModal;
    const auto* base = owner || !isAllBlocked ? owner : modal;
    // Otherwise the window's widgets would become windows of their own, too, and an overlay that
    // lets clicks through would catch them.
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);
    dialog.winId();
    dialog.windowHandle()->setTransientParent(base ? base->window()->windowHandle() : nullptr);
    StrayClicks::ignore(*dialog.windowHandle());
    QObject::connect(dialog.windowHandle(), &QWindow::visibleChanged, [](bool isVisible) {
        if (!isVisible)
            latestClosing = Clock::now();
    });
    static std::once_flag areKeysKept;
    std::call_once(areKeysKept, keepKeysInDialogs);
}

}

QSize DesktopWindows::roomOn(const QScreen& screen)
{
    constexpr QSize frame(12, 40);
    return screen.availableSize() - frame;
}

void DesktopWindows::activate(QWidget& window)
{
    setTakesKeys(window, true);
    if (window.isMinimized())
        window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
    bringBack(window);
    window.show();
    window.raise();
    // Qt would ask again once the window is there. By then the user may have gone to another one.
    if (const auto display = XDisplay::ofApplication())
        display->activate(xcb_window_t(window.winId()));
    else
        window.activateWindow();
}

void DesktopWindows::activateCentered(QWidget& window)
{
    center(window);
    bringBackFromBehind(window, UserRequest::latest());
    activate(window);
}

void DesktopWindows::open(QWidget& window, UserRequest::Clock::duration longestWait)
{
    const bool isAnyWaitFine = blocksActiveWindow(window);
    if (isAnyWaitFine)
        longestWait = UserRequest::Clock::duration::max();
    const bool isAwaited = UserRequest::isAwaited(longestWait);
    const auto request = UserRequest::latest();
    const bool isAtOnce = UserRequest::Clock::now() - request < timeToGoOn;
    // What follows at once belongs to the same request.
    if (isAwaited && isAnyWaitFine)
        UserRequest::note(std::max(request, UserRequest::Clock::now()));
    if (isAwaited && isAtOnce)
        activate(window);
    else if (isAwaited)
        showAndTakeKeys(window, longestWait);
    else {
        showWithoutKeys(window);
        askForAttention(window);
    }
    bringBackFromBehind(window, request);
}

void DesktopWindows::openCentered(QWidget& window)
{
    center(window);
    open(window);
}

void DesktopWindows::openPanel(QDialog& dialog, QWidget* owner)
{
    preparePanel(dialog, owner);
    AwaitedDialogs::didOpen(dialog);
    open(dialog);
}

void DesktopWindows::openPanelWithoutKeys(QDialog& dialog)
{
    preparePanel(dialog, nullptr);
    showWithoutKeys(dialog);
}

std::chrono::milliseconds DesktopWindows::longestReturnOfKeys()
{
    constexpr auto longest = std::chrono::seconds(1);
    return std::chrono::duration_cast<std::chrono::milliseconds>(
        latestClosing.load() + longest - Clock::now());
}
