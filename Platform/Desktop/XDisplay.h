#pragma once

#include <array>
#include <cstdlib>
#include <memory>
#include <optional>
#include <QByteArray>
#include <QList>
#include <xcb/xcb.h>

/// Replies of the server are freed by their reader.
struct FreeReply {
    void operator()(void* reply) const { std::free(reply); }
};
template <class Reply> using OwnedReply = std::unique_ptr<Reply, FreeReply>;

/// The number of the keyboard layout in use, from the state of the keys that an event or a query of
/// the pointer tells.
inline int keyboardLayout(quint32 keyState) { return keyState >> 13 & 3; }

/// A connection to the X server, and the display as the window manager shares it with all
/// programs. From any thread.
class XDisplay {
public:
    /// The connection of the application's own windows; nothing without an X11 session.
    static std::optional<XDisplay> ofApplication();
    /// A connection of its own; nothing when there is no server.
    static std::optional<XDisplay> open();

    xcb_connection_t* connection() const { return m_connection.get(); }
    xcb_window_t root() const { return m_root; }

    xcb_atom_t atom(const QByteArray& name) const;
    QList<quint32> property(xcb_window_t window, const QByteArray& name) const;
    /// Where the pointer is, and what is held meanwhile; null when the server has gone.
    OwnedReply<xcb_query_pointer_reply_t> pointer() const;
    /// Requests to the window manager are messages to the root window.
    void request(xcb_window_t window, const QByteArray& type, std::array<quint32, 5> data) const;

private:
    explicit XDisplay(std::shared_ptr<xcb_connection_t> connection);

    std::shared_ptr<xcb_connection_t> m_connection;
    xcb_window_t m_root;
};
