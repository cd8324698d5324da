#pragma once

#include <chrono>
#include <QtGlobal>

class QWidget;
class QWindow;

/// The latest click or key with which the user has asked this program for something. What opens
/// long after it, or when the user does something else already, is no answer to it: what is being
/// typed then is meant for another window.
namespace UserRequest {

using Clock = std::chrono::steady_clock;

/// For requests that reach us through another program, such as the file manager. Those in our own
/// windows are noted by themselves. The clock is the same for all programs.
void note(Clock::time_point time = Clock::now());
/// The same for a choice in the file manager's menu, whose user may be in another window by now.
void note(Clock::time_point time, quint32 window);
/// What opens now belongs to it, and so does what follows at once.
void renew();
/// For a window that only shows how far the work has come: while it has the keys the user waits,
/// and so they do for what opens when it closes.
void lastWhileWatched(QWidget& window);
/// Is it such a window, and has it the keys?
bool isWatched(const QWindow& window);
Clock::time_point latest();
/// Whoever has just asked may still look, and needs no list of all that went well.
bool isRecent();
/// How long the user has neither clicked nor typed in our windows.
Clock::duration pause();

/// Long enough for a plugin that has to start first.
constexpr std::chrono::seconds usualWait(2);
/// Has the user neither clicked nor typed anything since, nor gone to another window, nor waited
/// longer than this? Who is seen to do nothing else waits some seconds more, and after a choice in
/// the file manager for as long as it takes.
bool isAwaited(Clock::duration longestWait = usualWait);

/// What the program itself does in other windows, or leads the user to, looks as if they had gone
/// on to something else. If they were waiting before, they still do after renew().
class Kept {
public:
    /// From any thread.
    void renew() const;

private:
    const bool m_isAwaited = isAwaited();
};

/// Has the user done nothing in the window in use since then, but for the second click of a double
/// click?
bool isFollowedByDoubleClick(Clock::time_point request);

}
