/*
 * Finds out whether the program that owns the clipboard responds, without reading the data. A
 * question goes out over a separate X11 connection, and the caller's thread looks for the answer
 * every 2 ms until it comes, the time is up or the caller gives up. All callers share one question
 * and its state, guarded by a mutex. Without an owner or an X11 session there is nothing to wait
 * for.
 */
#include "Platform/Desktop/Input/ClipboardOwner.h"

#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <mutex>

using namespace std::chrono_literals;

namespace {

/// Asks the owner which kinds of data there are.
class Question {
public:
    explicit Question(const XDisplay& display)
        : m_display(display)
    {
    }

    /// Asks first when the present owner hasn't been asked yet.
    bool isAnswered()
    {
        std::scoped_lock lock(m_mutex);
        const auto owner = m_display.selectionOwner(selection);
        if (owner == XCB_WINDOW_NONE)
            return true;
        // Asks only when the owner differs from the one that still has to answer. A wait that
        // follows one that ran out goes on with the same question, while after an answer m_owner
        // is empty and the next wait asks anew.
        if (std::exchange(m_owner, owner) != owner)
            ask();
        while (const OwnedReply<xcb_generic_event_t> event {
            xcb_poll_for_event(m_display.connection()) }) {
            // Any answer counts, even a refusal, since it shows that the program responds.
            if (kindOf(*event) == XCB_SELECTION_NOTIFY)
                take(*reinterpret_cast<const xcb_selection_notify_event_t*>(event.get()));
        }
        return m_owner == XCB_WINDOW_NONE;
    }

private:
    void ask()
    {
        auto* connection = m_display.connection();
        const auto types = m_display.atom("TARGETS");
        m_window = xcb_generate_id(connection);
        xcb_create_window(connection, 0, m_window, m_display.root(), 0, 0, 1, 1, 0,
            XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
        xcb_convert_selection(
            connection, m_window, m_display.atom(selection), types, types, XCB_CURRENT_TIME);
        xcb_flush(connection);
    }

    /// The window stays until then: some programs end when they answer one that has gone.
    void take(const xcb_selection_notify_event_t& answer)
    {
        xcb_destroy_window(m_display.connection(), answer.requestor);
        xcb_flush(m_display.connection());
        // A late answer from an earlier owner only has its window destroyed; the present one still
        // has to answer.
        if (answer.requestor == m_window)
            m_owner = XCB_WINDOW_NONE;
    }

    static constexpr auto selection = "CLIPBOARD";

    const XDisplay m_display;
    std::mutex m_mutex;
    /// Who still has to answer, and where.
    xcb_window_t m_owner = XCB_WINDOW_NONE;
    xcb_window_t m_window = XCB_WINDOW_NONE;
};

/// Nothing without an X11 session.
Question* makeQuestion()
{
    // A connection of its own, so that these events don't mix with those that Qt reads.
    const auto display = XDisplay::ofApplication() ? XDisplay::open() : std::nullopt;
    return display ? new Question(*display) : nullptr;
}

}

bool ClipboardOwner::isAnswering(
    std::chrono::milliseconds longestWait, const std::function<bool()>& isGivenUp)
{
    static auto* question = makeQuestion();
    if (!question)
        return true;
    bool isAnswered = false;
    waitUntil(
        longestWait,
        [&] {
            isAnswered = question->isAnswered();
            return isAnswered || isGivenUp();
        },
        2ms);
    return isAnswered;
}
