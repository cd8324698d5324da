#include "Platform/Desktop/Windows/DisplayEnd.h"

#include "Platform/Desktop/Windows/XDisplay.h"

#include <QCoreApplication>
#include <QSocketNotifier>

void whenDisplayEnds(const std::function<void()>& task)
{
    // Under Wayland a connection would keep the server for X11 running.
    const auto display = XDisplay::hasAllWindows() ? XDisplay::open() : std::nullopt;
    if (!display)
        return;
    auto* notifier = new QSocketNotifier(xcb_get_file_descriptor(display->connection()),
        QSocketNotifier::Read, QCoreApplication::instance());
    QObject::connect(
        notifier, &QSocketNotifier::activated, notifier, [notifier, display = *display, task] {
            // The server tells everybody of some changes, such as other keyboards.
            while (OwnedReply<xcb_generic_event_t>(xcb_poll_for_event(display.connection()))) { }
            if (xcb_connection_has_error(display.connection()) == 0)
                return;
            notifier->setEnabled(false);
            task();
        });
}
