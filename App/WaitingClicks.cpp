#include "App/WaitingClicks.h"

#include "Core/IPC/LostClick.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

#include <algorithm>

namespace {

using Clock = WaitingClicks::Clock;

constexpr Clock::duration longestWait = std::chrono::minutes(1);

/// It has waited for a program that hung or couldn't start. By now nobody expects files to move.
bool isOutdated(const Value& click)
{
    const auto waited = Clock::now() - WaitingClicks::timeOf(click);
    // The clock begins anew with the machine, which a click may outlive.
    return click.find("clicked") && (waited > longestWait || waited < waited.zero());
}

}

Clock::time_point WaitingClicks::timeOf(const Value& click)
{
    return Clock::time_point(Clock::duration(click["clicked"].integer().value_or(0)));
}

QList<WaitingClicks::Turn> WaitingClicks::turnsOf(const Value::List& clicks)
{
    // Clicks that have waited together keep their distance: a copy gets its time before the next
    // one deletes the original. One that comes later only stays behind them, or all would be late
    // for as long as the user goes on clicking.
    constexpr Clock::duration longestPause = std::chrono::seconds(5);
    constexpr Clock::duration shortPause = std::chrono::milliseconds(200);
    const auto now = Clock::now();
    std::optional<Clock::time_point> dropped;
    QList<Turn> turns;
    for (const auto& click : clicks) {
        const auto time = timeOf(click);
        const bool isOld = isOutdated(click);
        // The deletion of an original relies on the copy that was chosen just before.
        if (isOld || (dropped && time > *dropped && time - *dropped < longestWait)) {
            Log::warning("[WaitingClicks] Dropped an old click on a menu item");
            if (isOld)
                dropped = time;
            continue;
        }
        const auto pause = std::clamp(
            time - m_lastClick, longestPause.zero(), turns.isEmpty() ? shortPause : longestPause);
        m_lastTurn = m_lastTurn < now ? now : m_lastTurn + pause;
        m_lastClick = time;
        turns.append({ click, std::chrono::ceil<std::chrono::milliseconds>(m_lastTurn - now) });
    }
    if (dropped)
        tellLostClick(localized("Tevolta Pro 很久没有响应。如果仍然需要，请再选一次。"));
    return turns;
}
