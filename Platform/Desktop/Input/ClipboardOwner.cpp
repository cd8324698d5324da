#include "Platform/Desktop/Input/ClipboardOwner.h"

#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Desktop/Windows/XDisplay.h"

using namespace std::chrono_literals;

namespace {

/// Asks which kinds of data there are.
void askForTypes(const XDisplay& display)
{
    const auto connection = display.connection();
    const auto window = xcb_generate_id(connection);
    const auto types = display.atom("TARGETS");
    // It goes with the connection.
    xcb_create_window(connection, 0, window, display.root(), 0, 0, 1, 1, 0,
        XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
    xcb_convert_selection(
        connection, window, display.atom("CLIPBOARD"), types, types, XCB_CURRENT_TIME);
    xcb_flush(connection);
}

/// Also when there is nothing on the clipboard: then the server answers.
bool hasAnswer(const XDisplay& display)
{
    while (
        const OwnedReply<xcb_generic_event_t> event { xcb_poll_for_event(display.connection()) }) {
        if (kindOf(*event) == XCB_SELECTION_NOTIFY)
            return true;
    }
    return xcb_connection_has_error(display.connection());
}

}

bool ClipboardOwner::isAnswering(const std::function<bool()>& isGivenUp)
{
    const auto display = XDisplay::ofApplication() ? XDisplay::open() : std::nullopt;
    if (!display)
        return true;
    askForTypes(*display);
    constexpr auto longestWait = 5s;
    bool hasAnswered = false;
    waitUntil(
        longestWait,
        [&] {
            hasAnswered = hasAnswer(*display);
            return hasAnswered || isGivenUp();
        },
        1ms);
    return hasAnswered;
}
