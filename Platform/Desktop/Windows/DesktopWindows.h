#pragma once

#include "Platform/Base/Service.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <chrono>
#include <optional>
#include <QList>
#include <QPoint>
#include <QRect>
#include <QString>

class QDialog;
class QWidget;
class QWindow;

/// The windows on the desktop as the window manager keeps them, ours and those of other programs.
/// From any thread.
class DesktopWindows : public Service<DesktopWindows> {
public:
    using WindowId = quint32;

    struct Window {
        enum class Kind { Ordinary, Desktop, Panel, Other };
        WindowId id = 0;
        Kind kind = Kind::Ordinary;
        /// With its frame, from the top left, in the server's pixels.
        QRect bounds {};
        /// As the X server knows it, where it tells; what a sandboxed program believes is wrong.
        qint64 process = 0;
        /// The id of the application's desktop entry; empty when none fits.
        QString application {};
        bool isMinimized = false;
        /// Its program waits for an answer.
        bool isModal = false;
        /// Such as the one in which a file manager renames many files.
        bool isDialog = false;
    };

    /// What can be seen, from front to back. Nothing when the window manager keeps no list.
    virtual std::optional<QList<Window>> visibleWindows() = 0;
    /// With minimised windows and those of other workspaces. Without such a list there are none.
    virtual QList<Window> allWindows() = 0;
    /// The one that has the keys. When a dialog of ours closes, the window behind it gets them a
    /// moment later: all threads but the main one wait for that.
    virtual std::optional<WindowId> activeWindow() = 0;
    /// So long at most, since there may be no window behind it.
    static inline std::chrono::milliseconds longestReturnOfKeys = std::chrono::seconds(1);
    /// Does its program get round to what is typed there? Waits for the answer.
    virtual bool isAnswering(WindowId window, std::chrono::milliseconds longestWait) = 0;
    virtual void activate(WindowId window) = 0;
    /// Asks the program to close it, as the button in its frame does.
    virtual void close(WindowId window) = 0;
    /// On a screen, and not on a panel.
    virtual bool isInVisibleArea(const QPoint& point) = 0;

    static DesktopWindows& real();

    // Our own windows: DesktopWindows+OwnWindows.cpp

    /// Shows the window in front of all others and gives it the keys, also while another program is
    /// in use. For windows that the user has asked for.
    static void activate(QWidget& window);
    /// The same, in the middle of the screen when it opens for the first time.
    static void activateCentered(QWidget& window);

    /// Activates the window if a click or key has just asked for something. Otherwise the keys stay
    /// where they are, since what is being typed isn't meant for this window, and the taskbar tells
    /// that it waits. For all that may also open by itself.
    static void open(
        QWidget& window, UserRequest::Clock::duration longestWait = UserRequest::usualWait);
    static void openCentered(QWidget& window);
    /// The window in use keeps the keys, and the taskbar is quiet. For what wants nothing of the
    /// user.
    static void openWithoutKeys(QWidget& window);

    /// The one that was activated a moment ago, and may not have the keys yet.
    static QWindow* latestInTurn();

    // Our dialogs: DesktopWindows+Dialogs.cpp

    /// Of dialogs without an owner: they must not get lost behind our other windows.
    static constexpr auto staysInSightProperty = "staysInSight";
    /// Opens a dialog that blocks only its owner, after those that are open for this one already.
    /// One without an owner blocks nothing, and can be used also while a modal window is open.
    static void openPanel(QDialog& dialog, QWidget* owner = nullptr);
    /// The same for one that wants nothing of the user. It blocks nothing.
    static void openPanelWithoutKeys(QDialog& dialog);
    /// For a window that opens by itself: when the user has no menu of ours open. Qt would close
    /// it, and the click for it would fall on what lies behind.
    static void afterMenus(std::function<void()> task);

    /// For a page that is about to go: its program closes it a moment later.
    static void noteClosing(WindowId window);
    /// For a menu of ours.
    static void noteClosedMenu();
    /// Waits until pictures of the screen show what lies behind a dialog, page or menu that has
    /// just closed. Does nothing on the main thread.
    static void awaitScreenBehindClosed();

    /// Minimises what can be seen of all other programs and answers which windows.
    static QList<WindowId> minimizeOthers();
    static void restore(const QList<WindowId>& windows);

protected:
    /// For several windows, one right after the other: the last gets the keys.
    static void activateInTurn(WindowId window);
    /// How long the keys of a dialog that has just closed may still be on their way; below 0 when
    /// they have arrived.
    static std::chrono::milliseconds timeForReturnOfKeys();
    /// See `noteClosing`.
    static WindowId latestClosingPage();
};
