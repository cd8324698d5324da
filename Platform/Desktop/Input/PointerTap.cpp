#include "Platform/Desktop/Input/PointerTap.h"

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <atomic>
#include <poll.h>
#include <sys/eventfd.h>
#include <thread>

namespace {

/// One start of the tap. Its thread has the connection for itself and may outlive the tap.
class Watch : public std::enable_shared_from_this<Watch> {
public:
    Watch(XDisplay display, PointerTap::Handler handler)
        : m_display(std::move(display))
        , m_handler(std::move(handler))
    {
    }
    bool grab(const QList<int>& buttons)
    {
        m_buttons = buttons;
        for (const auto button : buttons) {
            const auto cookie = xcb_grab_button_checked(connection(), false, m_display.root(),
                XCB_EVENT_MASK_BUTTON_PRESS, XCB_GRAB_MODE_SYNC, XCB_GRAB_MODE_ASYNC,
                XCB_WINDOW_NONE, XCB_CURSOR_NONE, quint8(button), XCB_MOD_MASK_ANY);
            const OwnedReply<xcb_generic_error_t> error(xcb_request_check(connection(), cookie));
            if (error) {
                Log::warning("[PointerTap] Button ", button, " is taken: ", error->error_code);
                return false;
            }
        }
        return true;
    }

    void run()
    {
        std::thread([self = shared_from_this()] { self->serve(); }).detach();
    }

    /// Afterwards the buttons are free for the next start.
    void stop()
    {
        m_isStopped = true;
        for (const auto button : m_buttons) {
            const auto cookie = xcb_ungrab_button_checked(
                connection(), quint8(button), m_display.root(), XCB_MOD_MASK_ANY);
            const OwnedReply<xcb_generic_error_t> error(xcb_request_check(connection(), cookie));
        }
        eventfd_write(m_wakeUp.number(), 1);
    }

private:
    xcb_connection_t* connection() const { return m_display.connection(); }

    void serve()
    {
        std::array<pollfd, 2> waited { pollfd { xcb_get_file_descriptor(connection()), POLLIN, 0 },
            pollfd { m_wakeUp.number(), POLLIN, 0 } };
        while (!xcb_connection_has_error(connection())) {
            // What another thread has read from the connection is no news to the descriptor.
            while (const OwnedReply<xcb_generic_event_t> event { xcb_poll_for_event(connection()) })
                serve(*event);
            if (m_isStopped)
                return;
            poll(waited.data(), waited.size(), -1);
        }
    }

    void serve(const xcb_generic_event_t& event)
    {
        if (kindOf(event) != XCB_BUTTON_PRESS)
            return;
        const auto& press = reinterpret_cast<const xcb_button_press_event_t&>(event);
        // Alt and Super with a button move and resize windows.
        const bool belongsToWindowManager = press.state & (XCB_MOD_MASK_1 | XCB_MOD_MASK_4);
        const auto answer = belongsToWindowManager || m_isOff || m_isStopped
            ? PointerTap::Answer::Pass
            : ask({ .button = press.detail, .point = { press.root_x, press.root_y } });
        if (answer == PointerTap::Answer::Pass) {
            xcb_allow_events(connection(), XCB_ALLOW_REPLAY_POINTER, XCB_CURRENT_TIME);
            xcb_flush(connection());
        }
    }

    void swallow() const
    {
        xcb_allow_events(connection(), XCB_ALLOW_ASYNC_POINTER, XCB_CURRENT_TIME);
        xcb_ungrab_pointer(connection(), XCB_CURRENT_TIME);
        // Its answer comes when the server has done that.
        m_display.pointer();
    }

    PointerTap::Answer ask(const PointerTap::Event& press)
    {
        enum class Owner { MainThread, Tap };
        const Answer<Owner> question;
        const Answer<PointerTap::Answer> answer;
        MainQueue::post([self = shared_from_this(), press, question, answer] {
            if (!question.give(Owner::MainThread))
                return;
            const auto given
                = self->m_isStopped ? PointerTap::Answer::Pass : self->m_handler(press);
            // Here, before anything that the handler has posted: clicks that this makes would still
            // go to the tap.
            if (given == PointerTap::Answer::Swallow)
                self->swallow();
            answer.give(given);
        });
        if (const auto given = answer.wait(m_longestAnswer))
            return *given;
        // A handler that has begun may already have decided to keep the press.
        if (!question.give(Owner::Tap))
            return answer.wait(m_longestAnswer).value_or(PointerTap::Answer::Pass);

        m_isOff = true;
        MainQueue::post([self = shared_from_this()] {
            self->m_isOff = false;
            if (!self->m_isStopped)
                self->m_handler({ .kind = PointerTap::Event::Kind::SwitchedOff });
        });
        return PointerTap::Answer::Pass;
    }

    const XDisplay m_display;
    const PointerTap::Handler m_handler;
    const std::chrono::milliseconds m_longestAnswer = PointerTap::longestAnswer;
    QList<int> m_buttons;
    const FileDescriptor m_wakeUp { eventfd(0, EFD_CLOEXEC) };
    std::atomic<bool> m_isStopped = false;
    /// The main thread is busy; nobody waits for it at every click.
    std::atomic<bool> m_isOff = false;
};

class X11PointerTap : public PointerTap {
public:
    bool start(const QList<int>& buttons, Handler handler) override
    {
        stop();
        auto display = XDisplay::open();
        if (!display)
            return false;
        const auto watch = std::make_shared<Watch>(std::move(*display), std::move(handler));
        // Without its thread the connection closes here and lets go of what it holds.
        if (!watch->grab(buttons))
            return false;
        m_watch = watch;
        watch->run();
        return true;
    }

    void stop() override
    {
        if (const auto watch = std::exchange(m_watch, nullptr))
            watch->stop();
    }

private:
    std::shared_ptr<Watch> m_watch;
};

}

PointerTap& PointerTap::real()
{
    static auto* tap = new X11PointerTap;
    return *tap;
}
