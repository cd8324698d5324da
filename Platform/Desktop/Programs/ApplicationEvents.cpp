/*
 * Turns changes of the X root window and the ends of processes into events for handlers. Callers
 * of observe() share one ApplicationWatch with a thread of its own, which lives as long as
 * something holds it. Its constructor notes what runs already before the thread starts; after that
 * only the thread touches these notes. At each wake-up the thread compares the running
 * applications with the notes, and sends Launched and Activated before Terminated.
 */
#include "Platform/Desktop/Programs/ApplicationEvents.h"

#include "Platform/Base/Processes/ProcessHandle.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <poll.h>
#include <sys/eventfd.h>
#include <thread>

namespace {

using Kind = ApplicationEvent::Kind;

/// Listens for as long as somebody wants to hear.
class ApplicationWatch {
public:
    ApplicationWatch()
        : m_display(XDisplay::open())
        , m_end(eventfd(0, EFD_CLOEXEC))
    {
        // Without a display or an end signal no thread starts. Subscribing still works then, but
        // nothing is ever sent.
        if (!m_display || !m_end)
            return;
        m_changes = { m_display->atom("_NET_CLIENT_LIST"), m_display->atom("_NET_ACTIVE_WINDOW") };
        const quint32 events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_change_window_attributes(
            m_display->connection(), m_display->root(), XCB_CW_EVENT_MASK, &events);
        // The server has to know this before the present state is read.
        m_display->pointer();
        // What runs already is noted without an event, so a new subscriber hears only of later
        // changes.
        for (const auto& application : DesktopApplications::shared().running()) {
            remember(application);
            if (application.isActive)
                m_active = identity(application);
        }
        // This comes last, because the thread uses m_known and m_active without a lock.
        m_thread = std::thread([this] { listen(); });
    }

    ~ApplicationWatch()
    {
        // Joining a thread that was never started would throw. Joining from the thread itself
        // would fail too, which is why a handler must not end the observation.
        if (!m_thread.joinable())
            return;
        eventfd_write(m_end.number(), 1);
        m_thread.join();
    }

    Subject<ApplicationEvent> events;

private:
    // One entry for each application, not each process: two office applications in process 100
    // make two entries, each with its own handle, and both are told as ended with it.
    struct Known {
        DesktopApplication application;
        FileDescriptor process;
    };

    /// Office programs show several applications in one process, one after the other.
    using Identity = std::pair<qint64, QString>;
    static Identity identity(const DesktopApplication& application)
    {
        return { application.process, application.identifier };
    }

    void listen()
    {
        auto* connection = m_display->connection();
        while (!xcb_connection_has_error(connection)) {
            // Built anew each round, as m_known grows and shrinks. The end signal stands first, so
            // that it can be checked before any other work.
            std::vector<pollfd> sources { { m_end.number(), POLLIN, 0 },
                { xcb_get_file_descriptor(connection), POLLIN, 0 } };
            for (const auto& known : m_known)
                sources.push_back({ known.process.number(), POLLIN, 0 });
            // A signal may interrupt the wait; the loop then starts over.
            if (poll(sources.data(), sources.size(), -1) < 0)
                continue;
            if (sources[0].revents)
                return;
            if (hasDesktopChanged())
                tellChanges();
            tellEnded();
        }
    }

    bool hasDesktopChanged() const
    {
        bool hasChanged = false;
        // Empties the whole queue instead of stopping at the first match, so that a burst of
        // changes leads to one comparison. The atom is read only once the kind of event is known.
        while (const OwnedReply<xcb_generic_event_t> event {
            xcb_poll_for_event(m_display->connection()) }) {
            const auto* change = reinterpret_cast<const xcb_property_notify_event_t*>(event.get());
            hasChanged = hasChanged
                || (kindOf(*event) == XCB_PROPERTY_NOTIFY && m_changes.contains(change->atom));
        }
        return hasChanged;
    }

    void tellChanges()
    {
        const auto running = runningWithNames();
        for (const auto& application : running) {
            if (!isNew(application))
                continue;
            remember(application);
            events.send({ Kind::Launched, application });
        }
        // Between two windows there is none for a moment.
        const auto active
            = std::ranges::find_if(running, [](const auto& each) { return each.isActive; });
        // The exchange stores the new identity and hands back the old one. From A to B sends
        // Activated for B; from one window of A to another sends nothing, nor does A, none, A,
        // since m_active keeps its value while no window is active.
        if (active != running.end()
            && std::exchange(m_active, identity(*active)) != identity(*active))
            events.send({ Kind::Activated, *active });
    }

    /// LibreOffice tells which of its applications a new window belongs to only when that is there.
    QList<DesktopApplication> runningWithNames() const
    {
        // After this time the list is taken as it is, even with an empty identifier. Known
        // applications without one don't hold it up.
        constexpr auto longestWait = std::chrono::milliseconds(500);
        QList<DesktopApplication> running;
        waitUntil(longestWait, [&] {
            running = DesktopApplications::shared().running();
            return std::ranges::none_of(running, [&](const DesktopApplication& application) {
                return application.identifier.isEmpty() && isNew(application);
            });
        });
        return running;
    }

    void tellEnded()
    {
        std::vector<DesktopApplication> ended;
        // The entries are taken out first and told afterwards, so no event is sent while the list
        // is being changed.
        std::erase_if(m_known, [&](const Known& known) {
            const bool hasEnded = ProcessHandle::hasEnded(known.process);
            if (hasEnded)
                ended.push_back(known.application);
            return hasEnded;
        });
        for (const auto& application : ended)
            events.send({ Kind::Terminated, application });
    }

    bool isNew(const DesktopApplication& application) const
    {
        const auto isSame = [&](const Known& known) {
            // Process numbers are used again, so the start time has to match as well.
            return known.application.startTime == application.startTime
                && identity(known.application) == identity(application);
        };
        return application.kind == DesktopApplication::Kind::Regular
            && std::ranges::none_of(m_known, isSame);
    }

    void remember(const DesktopApplication& application)
    {
        auto process = ProcessHandle::open(application.process);
        // Without a handle the end could not be noticed, so such a process isn't noted.
        if (process)
            m_known.push_back({ application, std::move(process) });
    }

    const std::optional<XDisplay> m_display;
    const FileDescriptor m_end;
    QList<xcb_atom_t> m_changes;
    std::vector<Known> m_known;
    std::optional<Identity> m_active;
    std::thread m_thread;
};

}

Disposable ApplicationEvent::observe(std::function<void(const ApplicationEvent& event)> handler)
{
    static std::mutex mutex;
    // Weak, so that only the Disposables keep the watch alive. The lock keeps two first callers
    // from making two of them.
    static std::weak_ptr<ApplicationWatch> current;
    std::scoped_lock lock(mutex);
    auto watch = current.lock();
    if (!watch)
        current = watch = std::make_shared<ApplicationWatch>();
    const auto subscription = watch->events.subscribe(std::move(handler));
    return Disposable([watch, subscription] { subscription.dispose(); });
}
