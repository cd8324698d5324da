/*
 * Sends a startup notification to the root window in client messages of 20 bytes each, and answers
 * the id that it carries. Each call opens a connection of its own, whose window marks the pieces
 * that belong together. A round trip at the end makes sure that the server has handled them before
 * the connection closes. Without a display the id is empty.
 */
#include "Platform/Desktop/Programs/LaunchNotice.h"

#include "Platform/Desktop/Windows/XDisplay.h"

#include <atomic>
#include <QCoreApplication>

namespace {

xcb_window_t makeWindow(const XDisplay& display)
{
    const auto window = xcb_generate_id(display.connection());
    // Never mapped, so nothing appears. An input-only window has to have depth and border 0.
    xcb_create_window(display.connection(), 0, window, display.root(), 0, 0, 1, 1, 0,
        XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
    return window;
}

/// Window managers put the pieces together again; the last one ends with a zero.
void broadcast(const XDisplay& display, xcb_window_t sender, const QByteArray& text)
{
    xcb_client_message_event_t message = {};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 8;
    message.window = sender;
    message.type = display.atom("_NET_STARTUP_INFO_BEGIN");
    constexpr int pieceSize = sizeof(message.data.data8);
    // With "<=", a text of 40 bytes gets a third piece of zeros only, while one of 45 ends in a
    // piece with 15 of them.
    for (int start = 0; start <= text.size(); start += pieceSize) {
        const auto piece = text.mid(start, pieceSize).leftJustified(pieceSize, '\0');
        std::copy(piece.begin(), piece.end(), message.data.data8);
        xcb_send_event(display.connection(), false, display.root(), XCB_EVENT_MASK_PROPERTY_CHANGE,
            reinterpret_cast<const char*>(&message));
        // Only the first piece may have the type that begins a message.
        message.type = display.atom("_NET_STARTUP_INFO");
    }
}

}

QByteArray announceLaunch(const QByteArray& windowClass)
{
    const auto display = XDisplay::open();
    if (!display)
        return {};
    static std::atomic<int> count = 0;
    const auto window = makeWindow(*display);
    // Process and count keep the ids apart, also between threads. Window managers read the time
    // after "_TIME" to see whether the user has acted since.
    const auto id = "Tevolta-" + QByteArray::number(QCoreApplication::applicationPid()) + '-'
        + QByteArray::number(++count) + "_TIME" + QByteArray::number(display->time());
    broadcast(*display, window,
        "new: ID=" + id + " NAME=Tevolta SCREEN=0 SILENT=1"
            + (windowClass.isEmpty() ? "" : " WMCLASS=" + windowClass));
    // Nothing is lost when the connection closes now: the server has seen it all.
    const OwnedReply<xcb_get_input_focus_reply_t> reply(xcb_get_input_focus_reply(
        display->connection(), xcb_get_input_focus(display->connection()), nullptr));
    return id;
}
