#include "Platform/Desktop/Windows/UserRequest.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Desktop/Windows/PointerPlace.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <QCursor>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QStyleHints>
#include <QWidget>
#include <QWindow>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

std::atomic<UserRequest::Clock::time_point> latestRequest;
/// The window in use at that moment; 0 when there was none.
std::atomic<quint32> windowOfRequest;
/// The file manager's in which they have last chosen something.
std::atomic<quint32> windowOfChoice;
/// Where the pointer was then.
std::atomic<QPoint> placeOfRequest;
/// Until the second click of a double click would have come.
std::atomic<bool> hasPointerStayed;
/// The latest in our own windows.
std::atomic<UserRequest::Clock::time_point> latestTyping;
/// The one with the keys, when the user can only watch it.
std::atomic<quint32> watchedWindow;

bool isPointerStillThere()
{
    constexpr int unsteadyHand = 16;
    return (pointerPlace() - placeOfRequest.load()).manhattanLength() <= unsteadyHand;
}

void remember(UserRequest::Clock::time_point time, quint32 window)
{
    latestRequest = time;
    windowOfRequest = window;
    placeOfRequest = pointerPlace();
    hasPointerStayed = true;
    // Then the second one of a double click has come, and whoever clicks elsewhere is on the way.
    constexpr auto secondClick = 250ms;
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(
        time + secondClick - UserRequest::Clock::now());
    MainQueue::postAfter(std::max(rest, 0ms), [time] {
        if (latestRequest.load() == time)
            hasPointerStayed = isPointerStillThere();
    });
}

/// Leaving a field may store what was typed, and tell that this has failed.
bool isLeft(const QObject& field, const QKeyEvent& event)
{
    // Only editors of several lines have this choice.
    const auto tabLeaves = field.property("tabChangesFocus");
    return (event.key() == Qt::Key_Tab || event.key() == Qt::Key_Backtab)
        && (!tabLeaves.isValid() || tabLeaves.toBool());
}

/// What is written or corrected in a text asks for nothing.
bool isTyped(const QKeyEvent& event)
{
    constexpr auto commands = Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier;
    constexpr std::array answers { Qt::Key_Return, Qt::Key_Enter, Qt::Key_Escape };
    auto* field = QGuiApplication::focusObject();
    if (!field || std::ranges::count(answers, event.key()) > 0 || event.modifiers() & commands
        || isLeft(*field, event))
        return false;
    QInputMethodQueryEvent question(Qt::ImEnabled);
    QCoreApplication::sendEvent(field, &question);
    return question.value(Qt::ImEnabled).toBool();
}

/// Asked in a way that loads no widgets into programs without windows.
bool isText(const QObject& widget)
{
    return widget.property("cursor").value<QCursor>().shape() == Qt::IBeamCursor;
}

/// While the keys go from one window to another, none has them for a moment, or still the old one.
quint32 windowWithKeys(const XDisplay& display)
{
    constexpr auto longestChange = 50ms;
    quint32 window = 0;
    waitUntil(
        longestChange,
        [&] { return (window = display.activeWindow()) != 0 && display.hasKeys(window); }, 2ms);
    return window;
}

/// The window manager gives the keys of a closed window to another one. Whoever leaves that has
/// gone on, too.
void followKeys(quint32 closed, quint32 previous = 0, int looks = 10)
{
    MainQueue::postAfter(50ms, [=] {
        const auto display = XDisplay::ofApplication();
        if (!display || windowOfRequest != closed)
            return;
        const auto window = display->activeWindow();
        const bool isNext = window != 0 && window != closed;
        // Under Xfce the desktop or the window below the pointer has them for a moment in between.
        const bool hasArrived = isNext && window == previous && !display->isDesktop(window);
        if (looks > 0 && !hasArrived)
            followKeys(closed, window, looks - 1);
        else if (isNext)
            windowOfRequest = window;
    });
}

/// Has the user gone to this window from that of the request? One that has just closed was left by
/// nobody.
bool hasComeFromRequest(const XDisplay& display, quint32 window)
{
    const quint32 left = windowOfRequest;
    return left != 0 && left != window
        && display.property(display.root(), "_NET_CLIENT_LIST").contains(left);
}

class WatchedWindow : public QObject {
public:
    explicit WatchedWindow(QWidget& window)
        : QObject(&window)
    {
        window.installEventFilter(this);
    }

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        const auto& window = *static_cast<QWidget*>(watched);
        const auto id = quint32(window.internalWinId());
        if (event->type() == QEvent::WindowActivate) {
            watchedWindow = id;
        } else if (event->type() == QEvent::WindowDeactivate && watchedWindow == id) {
            if (window.isHidden())
                awaitNext(id);
            watchedWindow = 0;
        }
        return false;
    }

private:
    /// Unless the user has left already.
    static void awaitNext(quint32 closing)
    {
        const auto display = XDisplay::ofApplication();
        if (display && windowWithKeys(*display) == closing)
            remember(UserRequest::latest(), closing);
    }
};

class OwnWindows : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::Hide:
            if (const auto* window = qobject_cast<QWindow*>(watched);
                window && window->handle() && window->winId() == windowOfRequest)
                followKeys(windowOfRequest);
            return false;
        case QEvent::Close:
            // The click was on its title bar, which belongs to the window manager. When the program
            // ends a dialog, only the QWindow below it hears the same.
            if (event->spontaneous() && watched->isWidgetType())
                UserRequest::note();
            return false;
        case QEvent::KeyPress: noteUnless(isTyped(*static_cast<QKeyEvent*>(event))); return false;
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseButtonDblClick:
            // The QWindow hears it before the widget that was hit. Whoever clicks into a text is
            // about to write.
            if (watched->isWidgetType())
                noteUnless(isText(*watched));
            return false;
        case QEvent::Shortcut:
        case QEvent::TouchEnd:
        case QEvent::Drop: UserRequest::note(); return false;
        case QEvent::InputMethod:
            if (const auto& input = *static_cast<QInputMethodEvent*>(event);
                !input.preeditString().isEmpty() || !input.commitString().isEmpty())
                latestTyping = UserRequest::Clock::now();
            return false;
        default: return false;
        }
    }

private:
    static void noteUnless(bool isForText)
    {
        if (isForText)
            latestTyping = UserRequest::Clock::now();
        else
            UserRequest::note();
    }
};

void followOwnWindows()
{
    // qApp would take a program without windows for one with them.
    auto* application = QCoreApplication::instance();
    application->installEventFilter(new OwnWindows(application));
}
Q_COREAPP_STARTUP_FUNCTION(followOwnWindows)

bool isOwn(const XDisplay& display, quint32 window)
{
    return display.property(window, "_NET_WM_PID").value(0) == quint32(getpid());
}

/// How long ago the user has clicked or typed in the window; nothing when it doesn't tell.
std::optional<UserRequest::Clock::duration> timeSinceInput(const XDisplay& display, quint32 window)
{
    // A window that has only just opened would tell the time of that.
    if (isOwn(display, window))
        return UserRequest::Clock::now() - latestTyping.load();
    const auto time = display.timeSinceInput(window);
    if (!time)
        return std::nullopt;
    // The server's clock is up to this much late. Otherwise the key that has asked for something
    // would seem to have come after the request.
    constexpr auto precision = 2ms;
    return *time + precision;
}

/// Could a click at the place of the request fall on it?
bool isBelowRequest(const XDisplay& display, quint32 window)
{
    const OwnedReply<xcb_get_geometry_reply_t> frame(xcb_get_geometry_reply(display.connection(),
        xcb_get_geometry(display.connection(), display.frame(window)), nullptr));
    return frame
        && QRect(frame->x, frame->y, frame->width, frame->height).contains(placeOfRequest.load());
}

/// How much of it is left when the window in use doesn't tell of typing, like some terminals.
UserRequest::Clock::duration longestWaitInSilence(UserRequest::Clock::duration longestWait)
{
    if (const auto display = XDisplay::open()) {
        const auto latestInput = UserRequest::Clock::now() - display->timeSinceAnyInput();
        // The keys of a shortcut are still let go.
        constexpr auto endOfRequest = 200ms;
        if (latestInput <= UserRequest::latest() + endOfRequest)
            return longestWait;
    }
    // What moves no pointer is typing. With one that moves, it hardly comes that soon.
    constexpr int partWithoutTyping = 4;
    return isPointerStillThere() ? 0ms : longestWait / partWithoutTyping;
}

/// How much of it is left as the user may have turned to something else.
UserRequest::Clock::duration longestWaitNow(UserRequest::Clock::duration longestWait)
{
    const auto display = XDisplay::open();
    if (!display)
        return longestWaitInSilence(longestWait);
    const auto window = windowWithKeys(*display);
    if (!window)
        return longestWait;
    // Whoever goes to another program is about to write there.
    if (!isOwn(*display, window) && hasComeFromRequest(*display, window))
        return UserRequest::Clock::duration::min();
    const auto timeSinceOther = timeSinceInput(*display, window);
    if (!timeSinceOther)
        return longestWaitInSilence(longestWait);
    // Whoever stays there and does nothing still waits: in the file manager until the work is done,
    // while in a letter they may also think.
    constexpr UserRequest::Clock::duration patientWait = 10s;
    if (window == windowOfRequest)
        longestWait = window == windowOfChoice ? UserRequest::Clock::duration::max()
                                               : std::max(longestWait, patientWait);
    return std::min(longestWait, *timeSinceOther);
}

}

void UserRequest::note(Clock::time_point time)
{
    const auto display = XDisplay::ofApplication();
    const auto* own = QGuiApplication::focusWindow();
    remember(time, own ? quint32(own->winId()) : display ? display->activeWindow() : 0);
}

void UserRequest::note(Clock::time_point time, quint32 window)
{
    windowOfChoice = window;
    remember(time, window);
}

void UserRequest::renew() { note(std::max(latest(), Clock::now())); }

void UserRequest::lastWhileWatched(QWidget& window) { new WatchedWindow(window); }

bool UserRequest::isWatched(const QWindow& window) { return window.winId() == watchedWindow; }

UserRequest::Clock::time_point UserRequest::latest()
{
    // Whoever watches may be leaving just now, so this is no click that is answered at once.
    constexpr auto timeToLeave = 200ms;
    const auto request = latestRequest.load();
    return watchedWindow ? std::max(request, Clock::now() - timeToLeave) : request;
}

bool UserRequest::isRecent() { return Clock::now() - latest() < 10s; }

UserRequest::Clock::duration UserRequest::pause()
{
    return Clock::now() - std::max(latest(), latestTyping.load());
}

bool UserRequest::isAwaited(Clock::duration longestWait)
{
    const auto waited = Clock::now() - latest();
    return waited <= longestWaitNow(longestWait);
}

void UserRequest::Kept::renew() const
{
    const auto display = XDisplay::open();
    if (m_isAwaited)
        remember(std::max(latest(), Clock::now()), display ? display->activeWindow() : 0);
}

bool UserRequest::isFollowedByDoubleClick(Clock::time_point request)
{
    const auto display = XDisplay::open();
    const auto window = display ? windowWithKeys(*display) : 0;
    if (!window)
        return true;
    const auto latestInput
        = Clock::now() - timeSinceInput(*display, window).value_or(display->timeSinceAnyInput());
    const std::chrono::milliseconds interval(
        QGuiApplication::styleHints()->mouseDoubleClickInterval());
    return hasPointerStayed && isBelowRequest(*display, window)
        && latestInput <= request + interval;
}
