/*
 * Sends a window's program a numbered ping and waits for it to come back by way of the root
 * window. A program that takes its events in order has then got past all that was sent before.
 * Listening starts before the ping goes out, so that a quick answer isn't missed, and other events
 * that arrive during the wait are dropped.
 */
#include "Platform/Desktop/Windows/WindowReader.h"

#include <atomic>
#include <poll.h>

namespace {

// Replaces the whole mask that this connection has on the root window.
void hearAnswers(const XDisplay& display, quint32 events)
{
    xcb_change_window_attributes(display.connection(), display.root(), XCB_CW_EVENT_MASK, &events);
}

template <class Predicate>
bool waitForMessage(
    xcb_connection_t* connection, std::chrono::milliseconds longestWait, Predicate isWanted)
{
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + longestWait;
    while (!xcb_connection_has_error(connection)) {
        // xcb may hold events that it has read already, for which poll() wouldn't wake, so its
        // queue is emptied before each wait.
        while (const OwnedReply<xcb_generic_event_t> event { xcb_poll_for_event(connection) }) {
            if (kindOf(*event) == XCB_CLIENT_MESSAGE
                && isWanted(*reinterpret_cast<xcb_client_message_event_t*>(event.get())))
                return true;
        }
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now());
        if (left.count() <= 0)
            return false;
        pollfd source { xcb_get_file_descriptor(connection), POLLIN, 0 };
        poll(&source, 1, int(left.count()));
    }
    return false;
}

}

std::optional<bool> WindowReader::hasReadAll(
    const XDisplay& display, xcb_window_t window, std::chrono::milliseconds longestWait)
{
    const auto ping = display.atom("_NET_WM_PING");
    const auto protocols = display.atom("WM_PROTOCOLS");
    // A program that doesn't know the question may take it for "close".
    if (!display.property(window, "WM_PROTOCOLS").contains(ping))
        return std::nullopt;
    // A late answer to an earlier ping carries another number and isn't taken for this one.
    static std::atomic<quint32> latestNumber;
    const auto number = ++latestNumber;
    hearAnswers(display, XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY);
    display.tell(window, "WM_PROTOCOLS", { ping, number, window });
    const bool isAnswered = waitForMessage(
        display.connection(), longestWait, [&](const xcb_client_message_event_t& event) {
            const auto& data = event.data.data32;
            return event.type == protocols && data[0] == ping && data[1] == number
                && data[2] == window;
        });
    hearAnswers(display, XCB_EVENT_MASK_NO_EVENT);
    return isAnswered;
}
