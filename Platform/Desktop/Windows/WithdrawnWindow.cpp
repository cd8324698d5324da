/*
 * Unmaps a window over the application's own X connection, without Qt's hiding, and sends the root
 * window the notice by which a window manager lets go of it. Without an X11 session nothing
 * happens.
 */
#include "Platform/Desktop/Windows/WithdrawnWindow.h"

#include "Platform/Desktop/Windows/XDisplay.h"

#include <array>
#include <cstring>
#include <QWidget>

void withdraw(const QWidget& window)
{
    const auto display = XDisplay::ofApplication();
    if (!display)
        return;
    const auto id = xcb_window_t(window.internalWinId());
    xcb_unmap_window(display->connection(), id);
    // A minimised one isn't mapped, so the window manager has to be told.
    const xcb_unmap_notify_event_t event {
        .response_type = XCB_UNMAP_NOTIFY,
        .event = display->root(),
        .window = id,
    };
    // xcb_send_event() reads 32 bytes, more than the struct has.
    std::array<char, 32> message {};
    std::memcpy(message.data(), &event, sizeof event);
    xcb_send_event(display->connection(), false, display->root(),
        XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY, message.data());
    xcb_flush(display->connection());
}
