#pragma once

#include "Platform/Base/Values/Value.h"
#include "Platform/Desktop/Windows/UserRequest.h"

/// Decides which clicks in the file manager's menu still run, and when. They may have waited until
/// the application had started, or answered again.
class WaitingClicks {
public:
    using Clock = UserRequest::Clock;

    static Clock::time_point timeOf(const Value& click);

    struct Turn {
        Value click;
        std::chrono::milliseconds delay;
    };
    /// In their order. Clicks that come too late get no turn, and the user hears of it.
    QList<Turn> turnsOf(const Value::List& clicks);

private:
    Clock::time_point m_lastClick;
    /// When that one has run, or will run.
    Clock::time_point m_lastTurn;
};
