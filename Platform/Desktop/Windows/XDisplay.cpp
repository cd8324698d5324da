/*
 * Wraps an xcb connection, either borrowed from Qt or opened here, and turns questions about
 * windows into round trips to the server. Most answers come from properties that the window
 * manager and other programs keep, read through readProperty() with names resolved by atom().
 * Wishes go the other way as client messages: request() addresses the root window, tell() the
 * window itself, and both end in send(), which flushes. A failed query gives an empty or neutral
 * result, so callers can't tell a window that has gone from one that says nothing.
 */
#include "Platform/Desktop/Windows/XDisplay.h"

#include <cstring>
#include <mutex>
#include <QGuiApplication>
#include <QHash>
#include <xcb/screensaver.h>

namespace {

/// What the server hasn't read by then would be lost.
void disconnect(xcb_connection_t* connection)
{
    // The server handles the requests of a connection in order, so once this reply is there, it
    // has read all earlier ones. The answer itself doesn't matter.
    FreeReply()(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
    xcb_disconnect(connection);
}

}

std::optional<XDisplay> XDisplay::ofApplication()
{
    const auto* x11
        = qGuiApp ? qGuiApp->nativeInterface<QNativeInterface::QX11Application>() : nullptr;
    if (!x11 || !x11->connection())
        return std::nullopt;
    // Qt owns this connection, so the deleter does nothing.
    return XDisplay(std::shared_ptr<xcb_connection_t>(x11->connection(), [](auto*) {}));
}

std::optional<XDisplay> XDisplay::open()
{
    // xcb_connect() returns an object even when it fails, and that has to be released as well, so
    // the deleter is set before the check.
    std::shared_ptr<xcb_connection_t> connection(xcb_connect(nullptr, nullptr), &disconnect);
    if (xcb_connection_has_error(connection.get()))
        return std::nullopt;
    return XDisplay(std::move(connection));
}

// The root is that of the first screen. It is read through m_connection, which therefore has to be
// declared before m_root.
XDisplay::XDisplay(std::shared_ptr<xcb_connection_t> connection)
    : m_connection(std::move(connection))
    , m_root(xcb_setup_roots_iterator(xcb_get_setup(m_connection.get())).data->root)
{
}

bool XDisplay::has(xcb_extension_t& extension) const
{
    // The description belongs to xcb's cache and must not be freed.
    const auto* description = xcb_get_extension_data(connection(), &extension);
    return description && description->present;
}

xcb_atom_t XDisplay::atom(const QByteArray& name) const
{
    // Atoms belong to the server and never change.
    static std::mutex mutex;
    // Shared by all connections and threads. The lock isn't held during the round trip, so two
    // threads may ask for the same name, but both get the same number. Failures aren't kept and
    // are asked again.
    static QHash<QByteArray, xcb_atom_t> atoms;
    {
        std::scoped_lock lock(mutex);
        if (const auto known = atoms.value(name))
            return known;
    }
    const auto cookie = xcb_intern_atom(connection(), false, name.size(), name.constData());
    const OwnedReply<xcb_intern_atom_reply_t> reply(
        xcb_intern_atom_reply(connection(), cookie, nullptr));
    if (!reply)
        return XCB_ATOM_NONE;
    std::scoped_lock lock(mutex);
    atoms.insert(name, reply->atom);
    return reply->atom;
}

OwnedReply<xcb_get_property_reply_t> XDisplay::readProperty(
    xcb_window_t window, const QByteArray& name) const
{
    // Counted in units of four bytes: 65536 of them are 256 KiB, and what a property holds beyond
    // that is cut off.
    constexpr auto longest = 1 << 16;
    const auto cookie
        = xcb_get_property(connection(), false, window, atom(name), XCB_ATOM_ANY, 0, longest);
    return OwnedReply<xcb_get_property_reply_t>(
        xcb_get_property_reply(connection(), cookie, nullptr));
}

// Empty for a missing property, a failed query and one whose items aren't 32 bits wide. The length
// comes in bytes: 12 of them make three numbers.
QList<quint32> XDisplay::property(xcb_window_t window, const QByteArray& name) const
{
    const auto reply = readProperty(window, name);
    if (!reply || reply->format != 32)
        return {};
    const auto* values = static_cast<const quint32*>(xcb_get_property_value(reply.get()));
    return { values, values + xcb_get_property_value_length(reply.get()) / 4 };
}

QByteArray XDisplay::bytes(xcb_window_t window, const QByteArray& name) const
{
    const auto reply = readProperty(window, name);
    if (!reply || reply->format != 8)
        return {};
    return { static_cast<const char*>(xcb_get_property_value(reply.get())),
        xcb_get_property_value_length(reply.get()) };
}

void XDisplay::follow(xcb_window_t window) const
{
    // A new mask replaces the old one, so the one this connection has now is asked for first and
    // only added to.
    const OwnedReply<xcb_get_window_attributes_reply_t> attributes(xcb_get_window_attributes_reply(
        connection(), xcb_get_window_attributes(connection(), window), nullptr));
    if (!attributes)
        return;
    // The connection has one mask for each window, and Qt may follow this one, too.
    const quint32 events = attributes->your_event_mask | XCB_EVENT_MASK_PROPERTY_CHANGE
        | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(connection(), window, XCB_CW_EVENT_MASK, &events);
    xcb_flush(connection());
}

xcb_window_t XDisplay::selectionOwner(const QByteArray& name) const
{
    const OwnedReply<xcb_get_selection_owner_reply_t> reply(xcb_get_selection_owner_reply(
        connection(), xcb_get_selection_owner(connection(), atom(name)), nullptr));
    return reply ? reply->owner : xcb_window_t(XCB_WINDOW_NONE);
}

// Makes an invisible window, changes a property of it and takes the time from the notice. This
// waits without a limit and drops the other events of the connection until then; if the connection
// breaks, the result is XCB_CURRENT_TIME.
xcb_timestamp_t XDisplay::time() const
{
    // The toolkit takes all events of its connection, so the answer would never come.
    if (const auto display = ofApplication(); display && display->connection() == connection()) {
        const auto own = open();
        return own ? own->time() : XCB_CURRENT_TIME;
    }
    const auto window = xcb_generate_id(connection());
    constexpr quint32 changes = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_create_window(connection(), 0, window, root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
        XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &changes);
    // The server tells its time with every change of a property.
    xcb_change_property(connection(), XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME,
        XCB_ATOM_STRING, 8, 0, nullptr);
    // The notice has been produced by the time the server gets to this, so the window needn't
    // outlive the wait.
    xcb_destroy_window(connection(), window);
    xcb_flush(connection());
    while (const OwnedReply<xcb_generic_event_t> event { xcb_wait_for_event(connection()) }) {
        if (event->response_type == XCB_PROPERTY_NOTIFY)
            return reinterpret_cast<const xcb_property_notify_event_t*>(event.get())->time;
    }
    return XCB_CURRENT_TIME;
}

// A result of 0 can mean input just now, a missing extension or a failed query.
std::chrono::milliseconds XDisplay::timeSinceAnyInput() const
{
    if (!has(xcb_screensaver_id))
        return {};
    const OwnedReply<xcb_screensaver_query_info_reply_t> info(xcb_screensaver_query_info_reply(
        connection(), xcb_screensaver_query_info(connection(), root()), nullptr));
    return std::chrono::milliseconds(info ? info->ms_since_user_input : 0);
}

std::optional<std::chrono::milliseconds> XDisplay::timeSinceInput(xcb_window_t window) const
{
    // Where the window manager supports it, a window of its own keeps the time, so that its changes
    // wake nobody up.
    const auto keeper = property(window, "_NET_WM_USER_TIME_WINDOW").value(0, window);
    auto times = property(keeper, "_NET_WM_USER_TIME");
    if (times.isEmpty())
        times = property(window, "_NET_WM_USER_TIME");
    if (times.isEmpty())
        return std::nullopt;
    // Both are unsigned 32-bit milliseconds, so the difference holds when the server's clock
    // starts over: 500 minus 4294967200 gives 596.
    return std::chrono::milliseconds(time() - times.first());
}

OwnedReply<xcb_query_pointer_reply_t> XDisplay::pointer() const
{
    return OwnedReply<xcb_query_pointer_reply_t>(
        xcb_query_pointer_reply(connection(), xcb_query_pointer(connection(), root()), nullptr));
}

xcb_window_t XDisplay::activeWindow() const
{
    const auto window = property(root(), "_NET_ACTIVE_WINDOW").value(0);
    // When a dialog closes, Xfce's window manager first turns to a panel.
    return window && hasType(window, "DOCK") ? 0 : window;
}

bool XDisplay::isDesktop(xcb_window_t window) const { return hasType(window, "DESKTOP"); }

// A window may list several types; one match is enough. "DOCK" is looked up as
// "_NET_WM_WINDOW_TYPE_DOCK".
bool XDisplay::hasType(xcb_window_t window, const QByteArray& type) const
{
    return property(window, "_NET_WM_WINDOW_TYPE").contains(atom("_NET_WM_WINDOW_TYPE_" + type));
}

// Asks the server for the focus instead of reading what the window manager publishes. If the focus
// is in a child of the window, climbing from either leads to the same outermost frame.
bool XDisplay::hasKeys(xcb_window_t window) const
{
    const OwnedReply<xcb_get_input_focus_reply_t> reply(
        xcb_get_input_focus_reply(connection(), xcb_get_input_focus(connection()), nullptr));
    // Some programs give them to a part of their window.
    return reply && (reply->focus == window || frame(reply->focus) == frame(window));
}

QByteArray XDisplay::nameOfWindowManager() const
{
    return bytes(property(root(), "_NET_SUPPORTING_WM_CHECK").value(0), "_NET_WM_NAME");
}

// Climbs from parent to parent until the next one is the root, with a round trip for each level. A
// window that can't be queried counts as its own frame.
xcb_window_t XDisplay::frame(xcb_window_t window) const
{
    const OwnedReply<xcb_query_tree_reply_t> tree(
        xcb_query_tree_reply(connection(), xcb_query_tree(connection(), window), nullptr));
    const bool isOutermost = !tree || tree->parent == XCB_NONE || tree->parent == root();
    return isOutermost ? window : frame(tree->parent);
}

// A window on all workspaces has 0xFFFFFFFF as its number, and a missing property is read the same
// way, so neither counts as elsewhere. With workspace 1 shown, a window on 3 does.
bool XDisplay::isOnOtherWorkspace(xcb_window_t window) const
{
    constexpr quint32 all = 0xFFFFFFFF;
    const auto shown = property(root(), "_NET_CURRENT_DESKTOP").value(0, all);
    const auto own = property(window, "_NET_WM_DESKTOP").value(0, all);
    return own != shown && own != all && shown != all;
}

void XDisplay::activate(xcb_window_t window) const
{
    // Most window managers bring it from another workspace. GNOME leaves it there, and tells the
    // user that it "is ready".
    if (isOnOtherWorkspace(window))
        request(window, "_NET_WM_DESKTOP",
            { property(root(), "_NET_CURRENT_DESKTOP").value(0), fromUser });
    request(window, "_NET_ACTIVE_WINDOW", { fromUser, XCB_CURRENT_TIME });
}

void XDisplay::activateAsOf(xcb_timestamp_t time, xcb_window_t window) const
{
    // This one ignores the time, but leaves it to the server who has come later.
    if (nameOfWindowManager() == "Openbox") {
        // Should the window stop being viewable, the focus falls to its parent.
        xcb_set_input_focus(connection(), XCB_INPUT_FOCUS_PARENT, window, time);
        xcb_flush(connection());
        return;
    }
    // Of the user's wishes window managers ignore the time.
    request(window, "_NET_ACTIVE_WINDOW", { fromProgram, time });
}

// Tries the window manager's own message first and returns if that is supported; otherwise the
// stacking order is changed by a plain configure request.
void XDisplay::raise(xcb_window_t window) const
{
    // Asked in the older way, GNOME often leaves it behind and tells the user that it "is ready".
    if (property(root(), "_NET_SUPPORTED").contains(atom("_NET_RESTACK_WINDOW")))
        return request(window, "_NET_RESTACK_WINDOW", { fromUser, XCB_NONE, XCB_STACK_MODE_ABOVE });
    // The window manager of MATE refuses it to what was used before the active one.
    if (nameOfWindowManager() == "Metacity (Marco)") {
        // The same place that timeSinceInput() reads first, so that counts from this moment
        // afterwards.
        const auto keeper = property(window, "_NET_WM_USER_TIME_WINDOW").value(0, window);
        const auto now = time();
        xcb_change_property(connection(), XCB_PROP_MODE_REPLACE, keeper, atom("_NET_WM_USER_TIME"),
            XCB_ATOM_CARDINAL, 32, 1, &now);
    }
    constexpr quint32 above = XCB_STACK_MODE_ABOVE;
    xcb_configure_window(connection(), window, XCB_CONFIG_WINDOW_STACK_MODE, &above);
    xcb_flush(connection());
}

void XDisplay::leaveGroup(xcb_window_t window) const
{
    // The first number of WM_HINTS holds flags for the fields that are valid, and the ninth is the
    // group's leader. Flags of 3 become 67, and the other hints stay as they were.
    constexpr quint32 hasGroup = 1 << 6;
    constexpr int group = 8;
    auto hints = property(window, "WM_HINTS");
    // A missing or shorter property is filled up with zeros, whose flags leave those fields
    // invalid.
    hints.resize(group + 1);
    hints[0] |= hasGroup;
    // A window that leads its own group shares it with no other. Nothing is flushed here: the
    // change goes out with the connection's next flush or query.
    hints[group] = window;
    xcb_change_property(connection(), XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_HINTS,
        XCB_ATOM_WM_HINTS, 32, hints.size(), hints.constData());
}

// Only sends the notice; the server's focus doesn't move.
void XDisplay::tellFocus(xcb_window_t window) const
{
    const xcb_focus_in_event_t event {
        .response_type = XCB_FOCUS_IN,
        .detail = XCB_NOTIFY_DETAIL_NONLINEAR,
        .event = window,
        .mode = XCB_NOTIFY_MODE_NORMAL,
    };
    // The struct is shorter than the 32 bytes that xcb_send_event() reads.
    std::array<char, 32> message {};
    std::memcpy(message.data(), &event, sizeof event);
    xcb_send_event(connection(), false, window, XCB_EVENT_MASK_NO_EVENT, message.data());
    xcb_flush(connection());
}

bool XDisplay::isMinimized(xcb_window_t window) const
{
    return property(window, "_NET_WM_STATE").contains(atom("_NET_WM_STATE_HIDDEN"));
}

// Viewable means that the window and all its ancestors are mapped, so one inside an unmapped frame
// doesn't count.
bool XDisplay::isViewable(xcb_window_t window) const
{
    const auto question = xcb_get_window_attributes(connection(), window);
    const OwnedReply<xcb_get_window_attributes_reply_t> attributes(
        xcb_get_window_attributes_reply(connection(), question, nullptr));
    return attributes && attributes->map_state == XCB_MAP_STATE_VIEWABLE;
}

void XDisplay::minimize(xcb_window_t window) const
{
    request(window, "WM_CHANGE_STATE", { iconicState });
}

void XDisplay::request(
    xcb_window_t window, const QByteArray& type, std::array<quint32, 5> data) const
{
    // Requests to the window manager are messages to the root window.
    send(m_root, XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY, window,
        type, data);
}

void XDisplay::tell(xcb_window_t window, const QByteArray& type, std::array<quint32, 5> data) const
{
    // With an empty mask the server delivers the event to the client that created the window.
    send(window, XCB_EVENT_MASK_NO_EVENT, window, type, data);
}

// The receiver and the window that the message is about differ for request(), where the root
// receives it. Values that a caller leaves out of the five are zero.
void XDisplay::send(xcb_window_t receiver, quint32 events, xcb_window_t window,
    const QByteArray& type, const std::array<quint32, 5>& data) const
{
    xcb_client_message_event_t message = {};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = window;
    message.type = atom(type);
    std::copy(data.begin(), data.end(), message.data.data32);
    // This struct fills the 32 bytes of an event exactly, so it can be passed without a copy.
    xcb_send_event(connection(), false, receiver, events, reinterpret_cast<const char*>(&message));
    xcb_flush(connection());
}
