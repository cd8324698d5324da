#include "Platform/Desktop/Windows/DesktopWindows.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <QApplication>
#include <QDialog>
#include <QPointer>
#include <QWindow>

using namespace std::chrono_literals;

namespace {

/// Decides it for the next time that the window appears.
void setTakesKeys(QWidget& window, bool takesKeys)
{
    window.setAttribute(Qt::WA_ShowWithoutActivating, !takesKeys);
    // The attribute is heard only before the window is made.
    if (auto* handle = window.windowHandle())
        handle->setProperty("_q_showWithoutActivating", !takesKeys);
}

QByteArray windowManager()
{
    const auto display = XDisplay::ofApplication();
    return display ? display->nameOfWindowManager() : QByteArray();
}

bool isOnGnome() { return windowManager() == "GNOME Shell"; }

/// Qt lets a dialog without an owner belong to all windows of the program. It would cover them, and
/// when a dialog of theirs closes, Xfce's and MATE's window managers would give it the keys: the
/// next one would answer it unseen.
void separateFromOthers(QWidget& window)
{
    const auto display = XDisplay::ofApplication();
    // One that blocks all of them has to stay above.
    if (!display || window.windowType() != Qt::Dialog || window.isModal())
        return;
    // GNOME has no taskbar: behind another window of ours nobody would find it again.
    if (window.property(DesktopWindows::staysInSightProperty).toBool() && isOnGnome())
        return;
    const auto id = xcb_window_t(window.winId());
    if (!window.windowHandle()->transientParent())
        display->leaveGroup(id);
}

/// Dialogs without an owner lie above all other windows on GNOME, also above one that the user has
/// just asked for.
void makeRoomFor(QWidget& window)
{
    for (const auto* widget : QApplication::topLevelWidgets()) {
        if (widget->isVisible() && widget->property(DesktopWindows::staysInSightProperty).toBool())
            WindowPlaces::moveBeside(*widget->windowHandle(), *window.windowHandle());
    }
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
            const auto place = window.pos();
            window.hide();
            window.setWindowModality(Qt::WindowModal);
            // Otherwise it would come back lower by its title bar.
            window.move(place);
            if (isOpen)
                DesktopWindows::activate(window);
        });
}

/// The window manager needs no longer than this for what it is told, even when it is busy.
constexpr auto busyWindowManager = 150ms;

/// GNOME, Cinnamon and MATE put a window that comes without the keys behind the one in use, and
/// GNOME tells the user that it "is ready". There may be a failure in it, or work that has only
/// begun.
void bringToFront(const QWindow& window)
{
    const auto manager = windowManager();
    // MATE's is one of the Metacities.
    const bool opensBehind
        = manager == "GNOME Shell" || manager.startsWith("Metacity") || manager.contains("Muffin");
    if (!opensBehind)
        return;
    const auto display = XDisplay::ofApplication();
    const auto id = xcb_window_t(window.winId());
    const auto attention = display->atom("_NET_WM_STATE_DEMANDS_ATTENTION");
    constexpr quint32 remove = 0;
    display->raise(id);
    display->request(id, "_NET_WM_STATE", { remove, attention });
}

/// The dialog of ours that has the keys, if it isn't this window. One that is only watched has
/// nothing to answer.
QWindow* dialogInUse(const QWindow& window)
{
    auto* active = QGuiApplication::focusWindow();
    const bool isInUse = active && active != &window && active->type() == Qt::Dialog
        && !UserRequest::isWatched(*active);
    return isInUse ? active : nullptr;
}

/// Puts a window that comes without the keys in front, but for the dialog in use: a key would
/// answer that one unseen.
void bringBehindDialog(QWindow& window)
{
    bringToFront(window);
    auto* active = dialogInUse(window);
    if (!active)
        return;
    active->raise();
    // Its owner comes with it, and may hide the window until somebody looks into the taskbar.
    const auto dialogClosed = [&window] {
        MainQueue::postAfter(&window, busyWindowManager, [&window] {
            window.raise();
            bringBehindDialog(window);
        });
    };
    if (active->transientParent())
        QObject::connect(
            active, &QWindow::visibleChanged, &window, dialogClosed, Qt::SingleShotConnection);
}

/// Does so as soon as the window is there.
class WayToFront : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        auto& window = *static_cast<QWindow*>(watched);
        if (event->type() != QEvent::Expose || !window.isExposed())
            return false;
        bringBehindDialog(window);
        watched->removeEventFilter(this);
        deleteLater();
        return false;
    }
};

void comeToFront(QWidget& window)
{
    if (window.isVisible())
        return;
    window.winId();
    window.windowHandle()->installEventFilter(new WayToFront(&window));
}

/// The windows that were activated in the last moment, the latest at the end.
QList<DesktopWindows::WindowId> turns;

void askForAttention(QWidget& window, int tries = 20)
{
    MainQueue::postAfter(&window, busyWindowManager, [&window, tries] {
        auto* handle = window.windowHandle();
        if (!handle)
            return;
        // Qt doesn't let a window ask that seems to have the keys, or whose owner does, until it
        // hears who has them.
        if (tries > 0 && (handle->isActive() || !handle->isExposed()))
            return askForAttention(window, tries - 1);
        // Its own questions lie in front of it.
        const auto* dialog = dialogInUse(*handle);
        if (dialog && handle->transientParent() != dialog)
            WindowPlaces::moveBeside(*handle, *dialog);
        if (!isOnGnome())
            QApplication::alert(&window);
    });
}

/// A busy program tells only a moment later that something was typed in its window. Nobody who
/// waits for the answer notices that moment.
bool isPerhapsTyping(const XDisplay& display, xcb_timestamp_t timeOfAnswer)
{
    constexpr auto busyProgram = 100ms;
    return display.timeSinceAnyInput() < busyProgram
        && std::chrono::milliseconds(display.time() - timeOfAnswer) < busyProgram;
}

/// As soon as it has its place.
void makeRoomSoonFor(QWidget& window)
{
    if (isOnGnome())
        MainQueue::postAfter(&window, busyWindowManager, [&window] { makeRoomFor(window); });
}

/// How an open window comes to the keys.
struct KeysWish {
    UserRequest::Clock::duration longestWait;
    /// The window manager refuses them when the user has gone to another window since.
    xcb_timestamp_t time;
    std::chrono::milliseconds pause = 20ms;
    int tries = 100;
};

/// The latest window that waits for the keys. What is raised after it would hide it.
QPointer<QWidget> latestToTakeKeys;

void takeKeys(QWidget& window, const KeysWish& wish)
{
    MainQueue::postAfter(&window, wish.pause, [&window, wish] {
        const auto display = XDisplay::open();
        const bool isFollowed = latestToTakeKeys && latestToTakeKeys != &window;
        if (!display || !window.isVisible() || (isFollowed && latestToTakeKeys->isVisible()))
            return;
        // Openbox leaves it behind the dialog that had them.
        if (window.isActiveWindow())
            return window.raise();
        if (wish.tries == 0 || !UserRequest::isAwaited(wish.longestWait))
            return askForAttention(window);
        auto next = wish;
        --next.tries;
        if (window.windowHandle()->isExposed() && !isPerhapsTyping(*display, wish.time)) {
            next.time = display->time();
            display->activateAsOf(wish.time, xcb_window_t(window.winId()));
            // A window that has closed since may have left the keys to another one.
            constexpr int triesInSight = 3;
            next.tries = std::min(next.tries, triesInSight);
            next.pause = busyWindowManager;
        }
        takeKeys(window, next);
    });
}

/// The user may go to another window in the very moment in which this one opens. So it opens
/// without the keys, and asks for them as of the time before.
void openAndTakeKeys(QWidget& window, UserRequest::Clock::duration longestWait)
{
    const auto display = XDisplay::open();
    if (!display || !XDisplay::ofApplication())
        return DesktopWindows::activate(window);
    const auto time = display->time();
    latestToTakeKeys = &window;
    DesktopWindows::openWithoutKeys(window);
    takeKeys(window, { longestWait, time });
}

/// The second one of a double click on a menu entry falls on the window below the menu, and brings
/// that in front of the answer before anybody has seen it.
void bringBackFromBehind(QWidget& window, UserRequest::Clock::time_point request)
{
    // A later answer can't be hidden by it. Programs of Wayland don't tell of typing, and would
    // lose the keys in the middle of a word.
    constexpr auto longestDoubleClick = 1s;
    if (UserRequest::Clock::now() - request > longestDoubleClick)
        return;
    MainQueue::postAfter(&window, StrayClicks::unreadTime, [&window, request] {
        // A busy program hears late that it has the keys.
        const bool isBehind = window.isVisible() && !window.isActiveWindow()
            && DesktopWindows::shared().activeWindow() != window.winId();
        const bool isNextAnswerThere = qobject_cast<QDialog*>(QApplication::activeWindow());
        if (isBehind && !isNextAnswerThere && UserRequest::isFollowedByDoubleClick(request))
            DesktopWindows::activate(window);
    });
}

/// Does it block the window that has them, or is that one only watched?
bool canNobodyElseUseKeys(const QWidget& window)
{
    const auto* active = QGuiApplication::focusWindow();
    if (!active)
        return false;
    const bool blocksActive = window.isModal() && window.windowHandle()
        && window.windowHandle()->transientParent() == active;
    return blocksActive || UserRequest::isWatched(*active);
}

}

void DesktopWindows::activate(QWidget& window)
{
    setTakesKeys(window, true);
    if (window.isMinimized())
        window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
    WindowPlaces::bringBack(window);
    separateFromOthers(window);
    window.show();
    window.raise();
    // Qt would ask again once the window is there. By then the user may have gone to another one.
    if (XDisplay::ofApplication())
        activateInTurn(xcb_window_t(window.winId()));
    else
        window.activateWindow();
}

void DesktopWindows::activateInTurn(WindowId window)
{
    turns.removeOne(window);
    turns.append(window);
    XDisplay::ofApplication()->activate(window);
    // Xfce's window manager puts it in front, but may leave the keys to one before it.
    const auto look = [window] {
        const auto active = XDisplay::ofApplication()->activeWindow();
        if (turns.endsWith(window) && active != window && turns.contains(active))
            XDisplay::ofApplication()->activate(window);
    };
    MainQueue::postAfter(qApp, busyWindowManager, look);
    MainQueue::postAfter(qApp, 2 * busyWindowManager, [window, look] {
        look();
        if (turns.endsWith(window))
            turns.clear();
    });
}

QWindow* DesktopWindows::latestInTurn()
{
    const auto* latest = turns.isEmpty() ? nullptr : QWidget::find(turns.last());
    return latest && latest->isVisible() ? latest->windowHandle() : nullptr;
}

void DesktopWindows::activateCentered(QWidget& window)
{
    makeRoomSoonFor(window);
    WindowPlaces::center(window);
    bringBackFromBehind(window, UserRequest::latest());
    activate(window);
}

void DesktopWindows::open(QWidget& window, UserRequest::Clock::duration longestWait)
{
    const bool isAnyWaitFine = canNobodyElseUseKeys(window);
    if (isAnyWaitFine)
        longestWait = UserRequest::Clock::duration::max();
    const bool isAwaited = UserRequest::isAwaited(longestWait);
    const auto request = UserRequest::latest();
    // Nobody goes on to another window sooner after a click.
    constexpr auto timeToGoOn = 150ms;
    const bool isAtOnce = UserRequest::Clock::now() - request < timeToGoOn;
    if (isAwaited && isAnyWaitFine)
        UserRequest::renew();
    if (!isAwaited) {
        openWithoutKeys(window);
        askForAttention(window);
    } else if (isAtOnce) {
        activate(window);
    } else {
        openAndTakeKeys(window, longestWait);
    }
    bringBackFromBehind(window, request);
}

void DesktopWindows::openCentered(QWidget& window)
{
    makeRoomSoonFor(window);
    WindowPlaces::center(window);
    open(window);
}

void DesktopWindows::openWithoutKeys(QWidget& window)
{
    setTakesKeys(window, false);
    blockOwnerOnReturn(window);
    separateFromOthers(window);
    comeToFront(window);
    // New windows are in front by themselves. Some window managers answer the wish to be there with
    // the keys.
    window.show();
}
