#pragma once

#include <array>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <optional>
#include <QByteArray>
#include <QList>
#include <QMargins>
#include <xcb/xcb.h>

/// Replies of the server are freed by their reader.
struct FreeReply {
    void operator()(void* reply) const { std::free(reply); }
};
template <class Reply> using OwnedReply = std::unique_ptr<Reply, FreeReply>;

/// The number of the keyboard layout in use, from the state of the keys that an event or a query of
/// the pointer tells.
inline int keyboardLayout(quint32 keyState) { return keyState >> 13 & 3; }

/// What has happened, whether the server tells it or another program.
inline int kindOf(const xcb_generic_event_t& event) { return event.response_type & 0x7f; }

/// Around a window, as its properties tell them.
inline QMargins borders(const QList<quint32>& sides)
{
    return sides.size() == 4 ? QMargins(int(sides[0]), int(sides[2]), int(sides[1]), int(sides[3]))
                             : QMargins();
}

/// A connection to the X server, and the display as the window manager shares it with all
/// programs. From any thread.
class XDisplay {
public:
    /// The connection of the application's own windows; nothing without an X11 session.
    static std::optional<XDisplay> ofApplication();
    /// A connection of its own; nothing when there is no server.
    static std::optional<XDisplay> open();
    /// Under Wayland the server knows only the windows that are its own.
    static bool hasAllWindows() { return qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY"); }

    xcb_connection_t* connection() const { return m_connection.get(); }
    xcb_window_t root() const { return m_root; }

    /// A server without the extension would close the connection at its first use.
    bool has(xcb_extension_t& extension) const;
    xcb_atom_t atom(const QByteArray& name) const;
    QList<quint32> property(xcb_window_t window, const QByteArray& name) const;
    /// Of a property that isn't a list of numbers.
    QByteArray bytes(xcb_window_t window, const QByteArray& name) const;
    /// Lets this connection hear when properties of another program's window change, and when the
    /// window goes.
    void follow(xcb_window_t window) const;
    /// The window that offers the selection; none when nobody does.
    xcb_window_t selectionOwner(const QByteArray& name) const;
    /// The server's clock, which events carry.
    xcb_timestamp_t time() const;
    /// For how long the user has neither typed nor clicked nor moved the pointer; 0 when the server
    /// doesn't tell.
    std::chrono::milliseconds timeSinceAnyInput() const;
    /// For how long the user has neither typed nor clicked in the window; nothing when its program
    /// doesn't tell.
    std::optional<std::chrono::milliseconds> timeSinceInput(xcb_window_t window) const;
    /// Where the pointer is, and what is held meanwhile; null when the server has gone.
    OwnedReply<xcb_query_pointer_reply_t> pointer() const;

    /// The one that has the keys; 0 when there is none.
    xcb_window_t activeWindow() const;
    /// The one with the icons, behind all others.
    bool isDesktop(xcb_window_t window) const;
    /// The window manager has given the keys to it, and may tell everybody only later.
    bool hasKeys(xcb_window_t window) const;
    QByteArray nameOfWindowManager() const;
    /// What the window manager has put around it, or the window itself.
    xcb_window_t frame(xcb_window_t window) const;
    bool isOnOtherWorkspace(xcb_window_t window) const;
    /// Shows it in front of all others and gives it the keys.
    void activate(xcb_window_t window) const;
    /// The same, unless the user has gone to another one since that time.
    void activateAsOf(xcb_timestamp_t time, xcb_window_t window) const;
    /// The keys stay where they are.
    void raise(xcb_window_t window) const;
    /// Lets a window of ours, which isn't shown yet, belong to none of the others.
    void leaveGroup(xcb_window_t window) const;
    /// Tells our own program that the window has the keys.
    void tellFocus(xcb_window_t window) const;
    bool isMinimized(xcb_window_t window) const;
    bool isViewable(xcb_window_t window) const;
    void minimize(xcb_window_t window) const;
    /// As WM_STATE tells it, and as a window manager is asked for it.
    static constexpr quint32 iconicState = 3;

    /// Asks the window manager for something that concerns the window.
    void request(xcb_window_t window, const QByteArray& type, std::array<quint32, 5> data) const;
    /// Who asks: the user, as by a click in a taskbar. A program's own wish may only blink there.
    static constexpr quint32 fromUser = 2;
    static constexpr quint32 fromProgram = 1;
    /// Tells the program that the window belongs to.
    void tell(xcb_window_t window, const QByteArray& type, std::array<quint32, 5> data) const;

private:
    explicit XDisplay(std::shared_ptr<xcb_connection_t> connection);
    bool hasType(xcb_window_t window, const QByteArray& type) const;
    OwnedReply<xcb_get_property_reply_t> readProperty(
        xcb_window_t window, const QByteArray& name) const;
    void send(xcb_window_t receiver, quint32 events, xcb_window_t window, const QByteArray& type,
        const std::array<quint32, 5>& data) const;

    std::shared_ptr<xcb_connection_t> m_connection;
    xcb_window_t m_root;
};
