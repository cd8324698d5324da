/*
 * Turns signals of the login service and of the desktops' screen savers into events, which one
 * subject passes to the observers; each handler gets only those of its own kind. While someone
 * observes Sleep, a delay lock is taken beforehand, so that the machine waits. The Sleep event
 * carries the lock away, and it ends with its last copy; after waking a new one is taken.
 */
#include "Platform/Desktop/Devices/SystemEvents.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Desktop/Devices/LoginService.h"

namespace {

class SessionEvents : public SystemEvents {
public:
    SessionEvents()
    {
        m_login.observeSleep([this](bool fallsAsleep) { fallsAsleep ? sleep() : wake(); });
        // Some desktops send two of them.
        for (const auto* desktop : { "freedesktop", "gnome", "cinnamon", "mate", "xfce" }) {
            observeBus(QDBusConnection::sessionBus(), QString("org.%1.ScreenSaver").arg(desktop),
                "ActiveChanged", [this](const QDBusMessage& signal) {
                    const auto isLocked = signal.arguments().value(0).toBool();
                    // The second of two equal signals finds its own value here and sends nothing.
                    if (std::exchange(m_isLocked, isLocked) != isLocked)
                        send(isLocked ? Event::ScreenLocked : Event::ScreenUnlocked);
                });
        }
    }

    Disposable observe(Event event, Handler handler) override
    {
        const auto subscription = m_events.subscribe(
            [event, handler = std::move(handler)](const Occurrence& occurrence) {
                if (occurrence.event == event)
                    handler(occurrence.delay);
            });
        if (event != Event::Sleep)
            return subscription;
        {
            std::scoped_lock lock(m_mutex);
            ++m_sleepObservers;
        }
        // After the block, since prepareDelay() takes the same mutex, which isn't recursive.
        prepareDelay();
        return Disposable([this, subscription] {
            subscription.dispose();
            std::scoped_lock lock(m_mutex);
            if (--m_sleepObservers == 0)
                m_delay.reset();
        });
    }

private:
    struct Occurrence {
        Event event;
        std::shared_ptr<void> delay {};
    };

    void send(Event event, std::shared_ptr<void> delay = {})
    {
        m_events.send({ event, std::move(delay) });
    }

    void sleep()
    {
        std::unique_lock lock(m_mutex);
        // Moved out, so that the lock ends with the handlers' copies. It is null when none could
        // be taken, and the handlers get that.
        auto delay = std::exchange(m_delay, nullptr);
        lock.unlock();
        send(Event::Sleep, std::move(delay));
    }

    void wake()
    {
        GlobalQueue::post([this] { prepareDelay(); });
        send(Event::Wake);
    }

    /// Taken beforehand, since the machine waits only for those who have said so.
    void prepareDelay()
    {
        {
            std::scoped_lock lock(m_mutex);
            if (m_sleepObservers == 0 || m_delay)
                return;
        }
        try {
            auto delay = m_login.inhibit("sleep", "Plugins prepare for it", "delay");
            // The mutex was free during the call, so the last observer may have gone meanwhile;
            // then the new lock isn't kept and ends here.
            std::scoped_lock lock(m_mutex);
            if (m_sleepObservers > 0)
                m_delay = std::move(delay);
        } catch (const AppError& error) {
            Log::debug("[SystemEvents] Sleep isn't delayed: ", error);
        }
    }

    const LoginService m_login;
    Subject<Occurrence> m_events;
    /// Only on the main thread.
    bool m_isLocked = false;
    std::mutex m_mutex;
    int m_sleepObservers = 0;
    std::shared_ptr<void> m_delay;
};

}

SystemEvents& SystemEvents::real()
{
    // Never destroyed, since the callbacks above keep a bare pointer to it.
    static auto* events = new SessionEvents;
    return *events;
}
