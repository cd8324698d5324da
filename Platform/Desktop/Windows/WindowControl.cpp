/*
 * Reads and changes windows by talking to the X server and asking the window manager. Each
 * operation takes the application's display anew and wraps the window's id in a ServerWindow,
 * which keeps no answers but asks the server at each question. The same object can therefore be
 * the condition of a wait: a change is requested, then polled until the server shows it or the
 * time is up. Raising and restoring note the active window first, so that the keyboard focus can
 * be handed back afterwards. No window's state is kept between two operations.
 */
#include "Platform/Desktop/Windows/WindowControl.h"

#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <chrono>
#include <functional>
#include <QMargins>

namespace {

using Window = DesktopWindows::Window;
using std::chrono::milliseconds;

/// One window as the server knows it now.
class ServerWindow {
public:
    // Holds a reference, so the display must outlive this object. The id isn't checked here; for a
    // window that has gone, contents() comes back empty.
    ServerWindow(const XDisplay& display, xcb_window_t id)
        : m_display(display)
        , m_id(id)
    {
    }

    // Costs a round trip to the server, and the window can still go right after the answer.
    bool exists() const { return contents().has_value(); }

    QString title() const
    {
        // By convention the first name is UTF-8, while older programs set just the second. With
        // neither, the title is empty.
        const auto name = text("_NET_WM_NAME");
        return name.isEmpty() ? text("WM_NAME") : name;
    }

    /// The window without its frame.
    std::optional<QRect> contents() const
    {
        auto* connection = m_display.connection();
        // Both questions are sent before either answer is awaited, so they cost one round trip
        // instead of two.
        const auto size = xcb_get_geometry(connection, m_id);
        // The geometry's own corner is relative to the parent, which is often the window manager's
        // frame. Translating (0, 0) to the root gives the place on the desktop.
        const auto place = xcb_translate_coordinates(connection, m_id, m_display.root(), 0, 0);
        const OwnedReply<xcb_get_geometry_reply_t> geometry(
            xcb_get_geometry_reply(connection, size, nullptr));
        const OwnedReply<xcb_translate_coordinates_reply_t> origin(
            xcb_translate_coordinates_reply(connection, place, nullptr));
        // Either answer can be missing when the window closes between the two questions.
        if (!geometry || !origin)
            return std::nullopt;
        return QRect(origin->dst_x, origin->dst_y, geometry->width, geometry->height);
    }

    /// What the window manager has put around the contents.
    QMargins frame() const { return margins("_NET_FRAME_EXTENTS"); }
    /// The outer part of the contents, which only holds a shadow.
    QMargins shadow() const { return margins("_GTK_FRAME_EXTENTS"); }

    std::optional<QRect> bounds() const
    {
        // Contents of 800 x 600 at (102, 130) with a frame of 2 at the sides and below and 30 on
        // top give 804 x 632 at (100, 100). Contents of 840 x 640 at (80, 80) with a shadow of 20
        // all round give 800 x 600 at (100, 100).
        const auto rect = contents();
        return rect ? std::optional(*rect + frame() - shadow()) : std::nullopt;
    }

    bool has(const char* state) const
    {
        return m_display.property(m_id, "_NET_WM_STATE").contains(m_display.atom(state));
    }
    bool isMinimized() const { return m_display.isMinimized(m_id); }
    bool isFullScreen() const { return has("_NET_WM_STATE_FULLSCREEN"); }
    bool isMaximized() const
    {
        // One direction is enough, so a wait for the opposite ends only when both states have
        // gone.
        return has("_NET_WM_STATE_MAXIMIZED_VERT") || has("_NET_WM_STATE_MAXIMIZED_HORZ");
    }
    // Leaves the decision to the window manager, so callers have to wait for the effect
    // themselves. A message can name two states; 0 stands for no second one.
    void removeStates(const char* first, const char* second = nullptr) const
    {
        constexpr quint32 remove = 0;
        m_display.request(m_id, "_NET_WM_STATE",
            { remove, m_display.atom(first), second ? m_display.atom(second) : 0,
                XDisplay::fromUser });
    }

    bool allows(const char* action) const
    {
        // An empty list counts as permission, because a window manager that doesn't set the
        // property would otherwise forbid everything.
        const auto actions = m_display.property(m_id, "_NET_WM_ALLOWED_ACTIONS");
        return actions.isEmpty() || actions.contains(m_display.atom(action));
    }

private:
    QString text(const char* property) const
    {
        // The server counts this in units of four bytes, so up to 16384 bytes are read.
        constexpr auto longest = 4096;
        auto* connection = m_display.connection();
        const OwnedReply<xcb_get_property_reply_t> reply(xcb_get_property_reply(connection,
            xcb_get_property(
                connection, false, m_id, m_display.atom(property), XCB_ATOM_ANY, 0, longest),
            nullptr));
        // A property that isn't set comes back with format 0, and text has units of 8 bits.
        if (!reply || reply->format != 8)
            return {};
        const auto* bytes = static_cast<const char*>(xcb_get_property_value(reply.get()));
        const auto count = xcb_get_property_value_length(reply.get());
        // In X, the type STRING means Latin-1. Other types are read as UTF-8.
        return reply->type == XCB_ATOM_STRING ? QString::fromLatin1(bytes, count)
                                              : QString::fromUtf8(bytes, count);
    }

    QMargins margins(const char* property) const
    {
        return borders(m_display.property(m_id, property));
    }

    const XDisplay& m_display;
    xcb_window_t m_id;
};

class X11WindowControl : public WindowControl {
public:
    std::optional<Facts> facts(const Window& window) override
    {
        const auto display = XDisplay::ofApplication();
        if (!display)
            return std::nullopt;
        const ServerWindow server(*display, window.id);
        // Asked first, because it also tells whether the window exists. The facts come from
        // separate questions, so the window may change between them.
        const auto bounds = server.bounds();
        if (!bounds)
            return std::nullopt;
        return Facts { server.title(), *bounds, server.isMinimized(), server.isFullScreen() };
    }

    // Goes from the checks that rule everything out to those that drop one part of the wish, then
    // asks and waits. Done also covers a window manager that chose another place or took too long.
    Result place(
        const Window& window, std::optional<QPoint> position, std::optional<QSize> size) override
    {
        const auto display = XDisplay::ofApplication();
        if (!display)
            return Result::NotPossible;
        const ServerWindow server(*display, window.id);
        if (!server.exists())
            return Result::Gone;
        if (server.isFullScreen())
            return Result::NotPossible;
        if (server.isMaximized()) {
            server.removeStates("_NET_WM_STATE_MAXIMIZED_VERT", "_NET_WM_STATE_MAXIMIZED_HORZ");
            // The outcome isn't looked at: when the state stays, the request below is sent all the
            // same.
            waitUntil(longestWait, [&] { return !server.isMaximized(); });
        }
        // Xfce allows it there, too, but doesn't say so.
        const bool isOutOfSight = display->isOnOtherWorkspace(window.id);
        if (position && !isOutOfSight && !server.allows("_NET_WM_ACTION_MOVE"))
            position.reset();
        if (size && !isOutOfSight && !server.allows("_NET_WM_ACTION_RESIZE"))
            size.reset();
        // A dialog of fixed size that should be moved and resized is still moved. If only its size
        // was wanted, nothing is left to do here.
        if (!position && !size)
            return Result::NotPossible;

        request(*display, window.id, server, position, size);
        const bool isThere = waitUntil(longestWait, [&] {
            // Missing bounds end the wait, or a window that closes now would cost the full half
            // second.
            const auto bounds = server.bounds();
            return !bounds
                || ((!position || bounds->topLeft() == *position)
                    && (!size || bounds->size() == *size));
        });
        return isThere && !server.exists() ? Result::Gone : Result::Done;
    }

    Result minimize(const Window& window) override
    {
        return change(window, "_NET_WM_ACTION_MINIMIZE", [&](const XDisplay& display) {
            const ServerWindow server(display, window.id);
            display.minimize(window.id);
            // A window that closes meanwhile ends the wait, too, and counts as done.
            if (!waitUntil(longestWait, [&] { return server.isMinimized() || !server.exists(); }))
                return false;
            // GNOME gives the keys to the next window a moment later.
            waitUntil(
                longestWait, [&] { return DesktopWindows::shared().activeWindow() != window.id; });
            return true;
        });
    }

    void restore(const Window& window) override
    {
        const auto display = XDisplay::ofApplication();
        if (!display)
            return;
        const ServerWindow server(*display, window.id);
        if (!server.isMinimized())
            return;
        // Tried first because it doesn't ask for the keys. The short wait is there to notice a
        // window manager that follows.
        server.removeStates("_NET_WM_STATE_HIDDEN");
        constexpr auto longestAnswer = milliseconds(150);
        if (waitUntil(longestAnswer, [&] { return !server.isMinimized(); }))
            return;
        // The window managers of GNOME, Cinnamon and MATE bring it back only together with the
        // keys.
        const auto before = DesktopWindows::shared().activeWindow();
        // The active window has to be noted before this, since afterwards it may be the restored
        // one.
        display->activate(window.id);
        waitUntil(longestWait, [&] { return !server.isMinimized(); });
        giveKeysBack(*display, window.id, before);
    }

    Result raise(const Window& window) override
    {
        return change(window, nullptr, [&](const XDisplay& display) {
            const auto before = DesktopWindows::shared().activeWindow();
            display.raise(window.id);
            // Some window managers give it the keys as well.
            giveKeysBack(display, window.id, before);
            return true;
        });
    }

    Result close(const Window& window) override
    {
        // Done means that the program has been asked. The window may stay, for example while the
        // program asks whether to save.
        return change(window, "_NET_WM_ACTION_CLOSE", [&](const XDisplay&) {
            DesktopWindows::shared().close(window.id);
            return true;
        });
    }

    QRect freeArea(const QRect& screen) override
    {
        const auto display = XDisplay::ofApplication();
        // The contents of the root window are the whole desktop, from whose edges the panels
        // measure.
        const auto desktop
            = display ? ServerWindow(*display, display->root()).contents() : std::nullopt;
        if (!desktop)
            return screen;
        auto area = screen;
        for (const auto window : display->property(display->root(), "_NET_CLIENT_LIST"))
            takeOff(display->property(window, "_NET_WM_STRUT_PARTIAL"), *desktop, screen, area);
        return area;
    }

private:
    static constexpr auto longestWait = milliseconds(500);

    /// To the window that had them before, if this one has taken them.
    static void giveKeysBack(const XDisplay& display, DesktopWindows::WindowId window,
        std::optional<DesktopWindows::WindowId> before)
    {
        // A window that isn't active by then is taken not to have got the keys. Raising costs this
        // time when the window manager leaves them where they were.
        constexpr auto longestActivation = milliseconds(100);
        const auto isActive = [](DesktopWindows::WindowId id) {
            return [id] { return DesktopWindows::shared().activeWindow() == id; };
        };
        if (!before || before == window || !waitUntil(longestActivation, isActive(window)))
            return;
        xcb_set_input_focus(
            display.connection(), XCB_INPUT_FOCUS_POINTER_ROOT, *before, XCB_CURRENT_TIME);
        // xcb collects requests in a buffer. Without this the change could still lie there while
        // the wait below runs out.
        xcb_flush(display.connection());
        // What is typed next is meant for that one.
        waitUntil(longestWait, isActive(*before));
    }

    // The common frame of minimize(), raise() and close(): the window must exist and allow the
    // action before the work starts. A null action needs no permission, and work that returns
    // false becomes NotPossible.
    static Result change(
        const Window& window, const char* action, const std::function<bool(const XDisplay&)>& work)
    {
        const auto display = XDisplay::ofApplication();
        if (!display)
            return Result::NotPossible;
        const ServerWindow server(*display, window.id);
        if (!server.exists())
            return Result::Gone;
        const bool isPossible = !action || server.allows(action);
        return isPossible && work(*display) ? Result::Done : Result::NotPossible;
    }

    /// The place is that of the frame, the size that of the contents.
    static void request(const XDisplay& display, xcb_window_t id, const ServerWindow& server,
        const std::optional<QPoint>& position, const std::optional<QSize>& size)
    {
        constexpr quint32 northWest = 1;
        // These bits tell which of the four numbers count. With position and size the sum is 1 +
        // 768 + 3072 = 3841, before the mark for the source is added.
        constexpr quint32 withPosition = 3 << 8;
        constexpr quint32 withSize = 3 << 10;
        const auto frame = server.frame();
        const auto shadow = server.shadow();
        // The shadow belongs to the window, so with 20 of it a visible corner wanted at (100, 100)
        // is sent as (80, 80). A negative number survives the cast to quint32, since its bits are
        // read as signed again.
        const auto corner = position.value_or(QPoint()) - QPoint(shadow.left(), shadow.top());
        // The reverse of bounds(): 804 x 632 with the frame from there becomes 800 x 600. Without
        // a size this gives 1 x 1, which is ignored because withSize isn't set.
        const auto contents
            = size.value_or(QSize()).shrunkBy(frame).grownBy(shadow).expandedTo(QSize(1, 1));
        display.request(id, "_NET_MOVERESIZE_WINDOW",
            { northWest | (position ? withPosition : 0) | (size ? withSize : 0)
                    | XDisplay::fromUser << 12,
                quint32(corner.x()), quint32(corner.y()), quint32(contents.width()),
                quint32(contents.height()) });
    }

    /// A panel names how far it reaches in from an edge of the desktop, and along which part of it.
    static void takeOff(
        const QList<quint32>& strut, const QRect& desktop, const QRect& screen, QRect& area)
    {
        // First come the widths at the left, right, top and bottom, then a start and an end for
        // each edge. A window without the property gives an empty list and takes nothing.
        if (strut.size() != 12)
            return;
        const auto number = [&](int index) { return int(strut[index]); };
        // The end belongs to the panel: 0 to 1919 is a length of 1920.
        const auto length = [&](int index) { return number(index + 1) - number(index) + 1; };
        const QRect left(0, number(4), number(0), length(4));
        const QRect right(desktop.width() - number(1), number(6), number(1), length(6));
        const QRect top(number(8), 0, length(8), number(2));
        const QRect bottom(number(10), desktop.height() - number(3), length(10), number(3));
        // An edge with width 0 gives an empty rectangle and takes nothing. Taking the larger value
        // keeps the widest of several panels.
        if (left.intersects(screen))
            area.setLeft(std::max(area.left(), left.right() + 1));
        if (right.intersects(screen))
            area.setRight(std::min(area.right(), right.left() - 1));
        // A bar of 30 covers the rows 0 to 29, so the free area starts at 30.
        if (top.intersects(screen))
            area.setTop(std::max(area.top(), top.bottom() + 1));
        if (bottom.intersects(screen))
            area.setBottom(std::min(area.bottom(), bottom.top() - 1));
    }
};

}

WindowControl& WindowControl::real()
{
    // Not deleted at the end, so threads that still run while the program shuts down can go on
    // using it.
    static auto* control = new X11WindowControl;
    return *control;
}
