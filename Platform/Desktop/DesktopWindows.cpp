/*
 * Brings this program's windows to the front, ties dialogs to their owners, and minimizes and
 * restores the windows of other programs. SharedDisplay does the X11 part over Qt's connection: it
 * reads window properties, waiting for each reply, and sends requests that the window manager may
 * carry out. Without X11 `activate` and `openPanel` still do their Qt part, while `minimizeOthers`
 * answers an empty list and `restore` does nothing. The list from `minimizeOthers` is meant to be
 * kept and passed to `restore`.
 */
#include "Platform/Desktop/DesktopWindows.h"

#include <cstdlib>
#include <memory>
#include <QApplication>
#include <QCoreApplication>
#include <QDialog>
#include <QWindow>
#include <xcb/xcb.h>

namespace {

// XCB allocates replies with malloc, so they need `free` rather than `delete`.
struct Free {
    void operator()(void* reply) const { std::free(reply); }
};
template <class Reply> using Owned = std::unique_ptr<Reply, Free>;

/// The display as the window manager shares it with all programs.
class SharedDisplay {
public:
    // The connection stays Qt's own and isn't closed here. Nothing on other platforms, such as
    // Wayland.
    static std::optional<SharedDisplay> current()
    {
        const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
        return x11 && x11->connection() ? std::optional(SharedDisplay(x11->connection()))
                                        : std::nullopt;
    }

    // `false` lets the server create a name that it doesn't know yet, so only a failed request
    // gives XCB_ATOM_NONE.
    xcb_atom_t atom(const QByteArray& name) const
    {
        const auto cookie = xcb_intern_atom(m_connection, false, name.size(), name.constData());
        const Owned<xcb_intern_atom_reply_t> reply(
            xcb_intern_atom_reply(m_connection, cookie, nullptr));
        return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
    }

    QList<quint32> property(xcb_window_t window, const QByteArray& name) const
    {
        // Counted in units of 32 bits: at most 4096 values, or 16,384 bytes, are read, and the
        // rest is left out.
        constexpr auto longest = 4096;
        const auto cookie
            = xcb_get_property(m_connection, false, window, atom(name), XCB_ATOM_ANY, 0, longest);
        const Owned<xcb_get_property_reply_t> reply(
            xcb_get_property_reply(m_connection, cookie, nullptr));
        // A missing property has format 0, so it gives an empty list just as a failed request
        // does.
        if (!reply || reply->format != 32)
            return {};
        const auto* values = static_cast<const quint32*>(xcb_get_property_value(reply.get()));
        // The length is in bytes here: 12 bytes are three values.
        return { values, values + xcb_get_property_value_length(reply.get()) / 4 };
    }

    xcb_window_t root() const { return m_root; }

    /// Requests to the window manager are messages to the root window.
    void request(xcb_window_t window, const QByteArray& type, std::array<quint32, 5> data) const
    {
        xcb_client_message_event_t event = {};
        event.response_type = XCB_CLIENT_MESSAGE;
        event.format = 32;
        event.window = window;
        event.type = atom(type);
        std::copy(data.begin(), data.end(), event.data.data32);
        // The window manager listens on the root window with these masks; that is how the message
        // reaches it.
        xcb_send_event(m_connection, false, m_root,
            XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
            reinterpret_cast<const char*>(&event));
        // XCB buffers requests, so without this the message could lie unsent.
        xcb_flush(m_connection);
    }

private:
    explicit SharedDisplay(xcb_connection_t* connection)
        : m_connection(connection)
        , m_root(xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root)
    {
    }

    xcb_connection_t* m_connection;
    xcb_window_t m_root;
};

/// Panels and the desktop itself are windows too.
bool isOrdinary(const SharedDisplay& display, xcb_window_t window)
{
    // A window that states no type counts as ordinary.
    const auto types = display.property(window, "_NET_WM_WINDOW_TYPE");
    return types.isEmpty() || types.contains(display.atom("_NET_WM_WINDOW_TYPE_NORMAL"))
        || types.contains(display.atom("_NET_WM_WINDOW_TYPE_DIALOG"));
}

bool isMinimized(const SharedDisplay& display, xcb_window_t window)
{
    return display.property(window, "_NET_WM_STATE").contains(display.atom("_NET_WM_STATE_HIDDEN"));
}

/// The user's own act, such as a click in a taskbar; a program's wish may only blink there.
constexpr quint32 fromUser = 2;

}

void DesktopWindows::activate(QWidget& window)
{
    // Clears only this one bit, so a maximized window comes back maximized.
    if (window.isMinimized())
        window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
    window.show();
    window.raise();
    window.activateWindow();
    // Comes after `show`, as the window manager can only activate a window that it manages.
    if (const auto display = SharedDisplay::current())
        display->request(window.winId(), "_NET_ACTIVE_WINDOW", { fromUser, XCB_CURRENT_TIME });
}

void DesktopWindows::openPanel(QDialog& dialog, QWidget* owner)
{
    // With an owner the dialog blocks that window; without one it blocks nothing.
    dialog.setWindowModality(owner ? Qt::WindowModal : Qt::NonModal);
    // A modal window blocks all but those that belong to it.
    const auto* base = owner ? owner : QApplication::activeModalWidget();
    // Creates the native window; before that `windowHandle` is null. The parent is then set before
    // `activate` first shows the dialog.
    dialog.winId();
    dialog.windowHandle()->setTransientParent(base ? base->window()->windowHandle() : nullptr);
    activate(dialog);
}

QList<DesktopWindows::WindowId> DesktopWindows::minimizeOthers()
{
    const auto display = SharedDisplay::current();
    if (!display)
        return {};
    constexpr quint32 iconicState = 3;
    QList<WindowId> minimized;
    for (const auto window : display->property(display->root(), "_NET_CLIENT_LIST")) {
        const auto process = display->property(window, "_NET_WM_PID");
        // A window that doesn't tell its process gives an empty list and so counts as another
        // program's.
        const auto isOurs
            = process == QList<quint32> { quint32(QCoreApplication::applicationPid()) };
        // Windows that are minimized already stay out of the list, so `restore` won't open what
        // the user had put away before.
        if (isOurs || !isOrdinary(*display, window) || isMinimized(*display, window))
            continue;
        // The four values not given are zero.
        display->request(window, "WM_CHANGE_STATE", { iconicState });
        minimized << window;
    }
    return minimized;
}

void DesktopWindows::restore(const QList<WindowId>& windows)
{
    const auto display = SharedDisplay::current();
    if (!display)
        return;
    const auto existing = display->property(display->root(), "_NET_CLIENT_LIST");
    for (const auto window : windows) {
        // Skips windows closed since then, and those already open again, which would otherwise
        // jump to the front.
        if (existing.contains(window) && isMinimized(*display, window))
            display->request(window, "_NET_ACTIVE_WINDOW", { fromUser, XCB_CURRENT_TIME });
    }
}
