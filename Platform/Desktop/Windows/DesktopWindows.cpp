/*
 * Lists the windows on an X11 desktop from front to back, names the application behind each, and
 * minimizes or restores them. A listing reads the window manager's stacking list, sends the
 * questions for all windows, then reads the answers in the same order and looks up each
 * application under a lock. What was found for a kind of window is kept between listings, while
 * the desktop entries are dropped after each one. The active window is asked for separately, with
 * a wait on threads other than the main one, since the keys need a moment to return after a dialog
 * closes. What minimizeOthers() returns is meant to be handed to restore() in the same order.
 */
#include "Platform/Desktop/Windows/DesktopWindows.h"

#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Base/Session/DesktopEntries.h"
#include "Platform/Desktop/Windows/ScreenPlaces.h"
#include "Platform/Desktop/Windows/WebPanels.h"
#include "Platform/Desktop/Windows/WindowReader.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <mutex>
#include <QCoreApplication>
#include <QFileInfo>
#include <QHash>
#include <QStandardPaths>
#include <xcb/res.h>

namespace {

// A window may state several types, and the order of the checks decides: one that is both a dock
// and a normal window counts as Ordinary. So does one that states no type.
DesktopWindows::Window::Kind kindOf(const XDisplay& display, const QList<quint32>& types)
{
    using Kind = DesktopWindows::Window::Kind;
    const auto is = [&](const char* type) { return types.contains(display.atom(type)); };
    if (types.isEmpty() || is("_NET_WM_WINDOW_TYPE_NORMAL") || is("_NET_WM_WINDOW_TYPE_DIALOG"))
        return Kind::Ordinary;
    if (is("_NET_WM_WINDOW_TYPE_DESKTOP"))
        return Kind::Desktop;
    return is("_NET_WM_WINDOW_TYPE_DOCK") ? Kind::Panel : Kind::Other;
}

/// What a window says of its application.
struct WindowNames {
    /// That of GTK's newer programs, which is also the id of their desktop entry.
    QString applicationId;
    /// In small letters.
    QStringList classes;
};

/// The questions about one window. All are sent before the first answer is read, since each
/// waiting costs a way to the server and back.
class WindowQuery {
public:
    // The members are initialized in the order in which they are declared, not in the order of
    // this list. The display and the window have to stay the first two, as ask() and askProcess()
    // use them for all that follow.
    WindowQuery(const XDisplay& display, xcb_window_t window)
        : m_display(display)
        , m_window(window)
        , m_types(ask("_NET_WM_WINDOW_TYPE"))
        , m_frame(ask("_NET_FRAME_EXTENTS"))
        , m_shadow(ask("_GTK_FRAME_EXTENTS"))
        , m_state(ask("_NET_WM_STATE"))
        , m_iconState(ask("WM_STATE"))
        , m_statedProcess(ask("_NET_WM_PID"))
        , m_process(askProcess())
        , m_class(ask("WM_CLASS"))
        , m_applicationId(ask("_GTK_APPLICATION_ID"))
        , m_attributes(xcb_get_window_attributes(display.connection(), window))
        , m_geometry(xcb_get_geometry(display.connection(), window))
        , m_origin(xcb_translate_coordinates(display.connection(), window, display.root(), 0, 0))
    {
    }

    struct Answer {
        DesktopWindows::Window window;
        WindowNames names;
        bool isVisible;
    };
    /// Nothing for a window that has gone. Reads every answer in any case.
    std::optional<Answer> read() const
    {
        // Every reply is fetched before anything can return early. One that is left out would stay
        // in the connection's memory.
        const auto types = numbers(m_types);
        const auto frame = borders(numbers(m_frame));
        const auto shadow = borders(numbers(m_shadow));
        const auto state = numbers(m_state);
        const auto iconState = numbers(m_iconState);
        const auto statedProcess = numbers(m_statedProcess);
        const auto process = serverProcess();
        // WM_CLASS holds two texts, each ended by a null character. So "navigator\0Firefox\0"
        // becomes "navigator", "firefox" and an empty text; the search for entries skips empty
        // names, so that last one matches nothing.
        const WindowNames names { .applicationId = text(m_applicationId),
            .classes = text(m_class).toLower().split(QChar::Null) };
        auto* connection = m_display.connection();
        const OwnedReply<xcb_get_window_attributes_reply_t> attributes(
            xcb_get_window_attributes_reply(connection, m_attributes, nullptr));
        const OwnedReply<xcb_get_geometry_reply_t> geometry(
            xcb_get_geometry_reply(connection, m_geometry, nullptr));
        const OwnedReply<xcb_translate_coordinates_reply_t> origin(
            xcb_translate_coordinates_reply(connection, m_origin, nullptr));
        // The window may be destroyed between the listing and the questions; then these replies
        // are null.
        if (!attributes || !geometry || !origin)
            return std::nullopt;

        const QRect contents(origin->dst_x, origin->dst_y, geometry->width, geometry->height);
        // The title bar and borders are added, and the shadow that a program draws itself is taken
        // off. Contents at (100, 100) of 800 x 600 with a title bar of 30 pixels give (100, 70)
        // and 800 x 630. The process number of the server comes before the one that the window
        // states; it is 0 if there is neither.
        return Answer {
            .window = {
                .id = m_window,
                .kind = kindOf(m_display, types),
                .bounds = contents + frame - shadow,
                .process = process.value_or(statedProcess.value(0)),
                .isMinimized = state.contains(m_display.atom("_NET_WM_STATE_HIDDEN")),
                .isModal = state.contains(m_display.atom("_NET_WM_STATE_MODAL")),
                .isDialog = types.contains(m_display.atom("_NET_WM_WINDOW_TYPE_DIALOG")),
            },
            .names = names,
            // GNOME and Cinnamon go on drawing what is minimised or on another workspace.
            .isVisible = attributes->map_state == XCB_MAP_STATE_VIEWABLE
                && iconState.value(0) != XDisplay::iconicState,
        };
    }

private:
    xcb_get_property_cookie_t ask(const char* name) const
    {
        // Counted in units of four bytes, so at most 256 bytes of a property arrive and the rest
        // is cut off.
        constexpr auto longest = 64;
        return xcb_get_property(m_display.connection(), false, m_window, m_display.atom(name),
            XCB_ATOM_ANY, 0, longest);
    }
    OwnedReply<xcb_get_property_reply_t> answer(xcb_get_property_cookie_t cookie) const
    {
        return OwnedReply<xcb_get_property_reply_t>(
            xcb_get_property_reply(m_display.connection(), cookie, nullptr));
    }
    // Empty for a failed reply, a missing property or one that isn't made of 32-bit values. The
    // length comes in bytes, hence the division: four border widths are 16 bytes.
    QList<quint32> numbers(xcb_get_property_cookie_t cookie) const
    {
        const auto reply = answer(cookie);
        if (!reply || reply->format != 32)
            return {};
        const auto* values = static_cast<const quint32*>(xcb_get_property_value(reply.get()));
        return { values, values + xcb_get_property_value_length(reply.get()) / 4 };
    }
    QString text(xcb_get_property_cookie_t cookie) const
    {
        const auto reply = answer(cookie);
        return reply
            ? QString::fromUtf8(static_cast<const char*>(xcb_get_property_value(reply.get())),
                xcb_get_property_value_length(reply.get()))
            : QString();
    }

    // Without the X-Resource extension nothing is sent, and read() falls back on _NET_WM_PID.
    std::optional<xcb_res_query_client_ids_cookie_t> askProcess() const
    {
        if (!m_display.has(xcb_res_id))
            return std::nullopt;
        const xcb_res_client_id_spec_t question { m_window,
            XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID };
        return xcb_res_query_client_ids(m_display.connection(), 1, &question);
    }
    std::optional<qint64> serverProcess() const
    {
        if (!m_process)
            return std::nullopt;
        const OwnedReply<xcb_res_query_client_ids_reply_t> reply(
            xcb_res_query_client_ids_reply(m_display.connection(), *m_process, nullptr));
        if (!reply)
            return std::nullopt;
        for (auto ids = xcb_res_query_client_ids_ids_iterator(reply.get()); ids.rem > 0;
             xcb_res_client_id_value_next(&ids)) {
            // A program on another machine has no number here.
            if (xcb_res_client_id_value_value_length(ids.data) > 0)
                return *xcb_res_client_id_value_value(ids.data);
        }
        return std::nullopt;
    }

    // Only a reference: the display has to outlive the query.
    const XDisplay& m_display;
    xcb_window_t m_window;
    xcb_get_property_cookie_t m_types;
    xcb_get_property_cookie_t m_frame;
    xcb_get_property_cookie_t m_shadow;
    xcb_get_property_cookie_t m_state;
    xcb_get_property_cookie_t m_iconState;
    xcb_get_property_cookie_t m_statedProcess;
    std::optional<xcb_res_query_client_ids_cookie_t> m_process;
    xcb_get_property_cookie_t m_class;
    xcb_get_property_cookie_t m_applicationId;
    xcb_get_window_attributes_cookie_t m_attributes;
    xcb_get_geometry_cookie_t m_geometry;
    xcb_translate_coordinates_cookie_t m_origin;
};

/// The programs that a process may be: its own, and the script that this runs.
QStringList programsOf(qint64 process)
{
    // For a script the executable is only its interpreter, and the first argument is often the
    // script's path. If that argument names no existing file, the path is empty, and find()
    // answers an empty program with nothing.
    return { ProcessFacts::executable(process),
        QFileInfo(ProcessFacts::commandLine(process).value(1)).canonicalFilePath() };
}

/// Finds applications by what their windows say of themselves, or else by their programs. Reads the
/// desktop entries only when a window of a new kind appears.
class WindowClasses {
public:
    // The names are tried first, then the executable, then the script. The result is empty if none
    // of them leads to an entry.
    QString application(const WindowNames& names, qint64 process)
    {
        const auto byName = remembered(
            names.applicationId + '\n' + names.classes.join('\n'), [&] { return find(names); });
        if (!byName.isEmpty())
            return byName;
        for (const auto& program : programsOf(process)) {
            const auto byProgram = remembered(program, [&] { return find(program); });
            if (!byProgram.isEmpty())
                return byProgram;
        }
        return {};
    }
    /// New applications may be installed until the next question.
    void forgetEntries() { m_entries.clear(); }

private:
    // The entries must be loaded before the search runs, since find() goes through them. An empty
    // result is remembered as well, so a window without an entry doesn't cause them to be read at
    // every listing.
    template <class Search> QString remembered(const QString& key, Search search)
    {
        if (const auto known = m_applications.constFind(key); known != m_applications.constEnd())
            return *known;
        if (m_entries.isEmpty())
            m_entries = DesktopEntries::all();
        return *m_applications.insert(key, search());
    }

    // Three passes rather than one, so that a stronger match in a later entry wins over a weaker
    // one in an earlier entry: first the exact application id, then the entry's StartupWMClass,
    // then its short id. The last two ignore case, as the classes are already in small letters.
    QString find(const WindowNames& names) const
    {
        const auto fits = [&](const QString& name) {
            return !name.isEmpty() && names.classes.contains(name.toLower());
        };
        for (const auto& entry : m_entries) {
            if (entry.shortId() == names.applicationId)
                return entry.id;
        }
        for (const auto& entry : m_entries) {
            if (fits(entry.startupWMClass))
                return entry.id;
        }
        for (const auto& entry : m_entries) {
            if (fits(entry.shortId()))
                return entry.id;
        }
        return {};
    }

    /// Entries that only differ in the arguments can't be told apart by the program.
    QString find(const QString& program) const
    {
        // All matches are collected, because two entries for the same program make the answer
        // uncertain, and then none is given. Entries whose command has arguments are left out:
        // "viewer --new" has two parts.
        QStringList found;
        for (const auto& entry : m_entries) {
            const auto command = entry.command({});
            if (program.isEmpty() || entry.needsTerminal || entry.isOutOfReach
                || command.size() != 1)
                continue;
            // A bare command name is looked up in the PATH, and links are resolved, so that it can
            // equal the path of the running program.
            const auto file = QStandardPaths::findExecutable(command.first());
            if (QFileInfo(file).canonicalFilePath() == program)
                found.append(entry.id);
        }
        return found.size() == 1 ? found.first() : QString();
    }

    QHash<QString, QString> m_applications;
    QList<DesktopEntry> m_entries;
};

class X11DesktopWindows : public DesktopWindows {
public:
    std::optional<QList<Window>> visibleWindows() override { return windows(Which::Visible); }
    QList<Window> allWindows() override { return windows(Which::All).value_or(QList<Window>()); }

    // On the main thread the first look counts, as waiting would hold up its events. Elsewhere the
    // wait lasts until the keys should have returned after the latest closing; if that time is
    // over, the limit is zero or negative and the first look counts, too. When the limit runs out,
    // the window seen last is returned, even if it didn't fit.
    std::optional<WindowId> activeWindow() override
    {
        const auto display = XDisplay::ofApplication();
        if (!display)
            return std::nullopt;
        const bool mayWait = !MainQueue::isCurrent();
        const auto limit = mayWait ? timeForReturnOfKeys() : std::chrono::milliseconds(0);
        WindowId window = 0;
        waitUntil(limit, [&] {
            window = display->activeWindow();
            // Xfce's window manager turns to the desktop first, too.
            return limit.count() <= 0
                || (window && window != latestClosingPage() && display->isViewable(window)
                    && !display->isDesktop(window));
        });
        return window ? std::optional(window) : std::nullopt;
    }

    // Without a display, or if it can't be found out, the window counts as answering.
    bool isAnswering(WindowId window, std::chrono::milliseconds longestWait) override
    {
        const auto display = XDisplay::open();
        return !display || WindowReader::hasReadAll(*display, window, longestWait).value_or(true);
    }

    void activate(WindowId window) override
    {
        if (const auto display = XDisplay::ofApplication())
            display->activate(window);
    }

    // Only a request to the window manager: the program may still ask its user first, and the
    // window may stay.
    void close(WindowId window) override
    {
        if (const auto display = XDisplay::ofApplication())
            display->request(window, "_NET_CLOSE_WINDOW", { XCB_CURRENT_TIME, XDisplay::fromUser });
    }

    bool isInVisibleArea(const QPoint& point) override
    {
        const auto screens = ScreenPlaces::all();
        if (std::ranges::none_of(
                screens, [&](const auto& screen) { return screen.pixels.contains(point); }))
            return false;
        // The list goes from front to back, so the first window that contains the point is the one
        // seen there.
        const auto windows = visibleWindows().value_or(QList<Window>());
        const auto front = std::ranges::find_if(
            windows, [&](const Window& window) { return window.bounds.contains(point); });
        return front == windows.end() ? isInWorkArea(point) : front->kind != Window::Kind::Panel;
    }

private:
    /// The panels of Cinnamon and GNOME are no windows, but lie outside of it.
    static bool isInWorkArea(const QPoint& point)
    {
        const auto display = XDisplay::ofApplication();
        const auto area
            = display ? display->property(display->root(), "_NET_WORKAREA") : QList<quint32>();
        // The first four numbers are x, y, width and height. With 0, 27, 1920 and 1053, the point
        // (500, 10) lies outside. An unknown area rules nothing out.
        return area.size() < 4
            || QRect(int(area[0]), int(area[1]), int(area[2]), int(area[3])).contains(point);
    }

    enum class Which { Visible, All };

    std::optional<QList<Window>> windows(Which which)
    {
        const auto display = XDisplay::ofApplication();
        if (!display)
            return std::nullopt;
        // The window manager keeps this list from the bottom to the top, so it is walked backwards
        // below. If it is empty, isListKept() tells a desktop without windows from a window
        // manager that doesn't offer the list.
        const auto list = display->property(display->root(), "_NET_CLIENT_LIST_STACKING");
        if (list.isEmpty() && !isListKept(*display))
            return std::nullopt;

        // Creating a query sends its questions. Reading in this same loop would mean waiting for
        // the server once per window.
        std::vector<WindowQuery> queries;
        for (auto window = list.rbegin(); window != list.rend(); ++window)
            queries.emplace_back(*display, *window);
        QList<Window> windows;
        // Several threads may ask at once, and the lookup changes what m_classes remembers.
        std::scoped_lock lock(m_classesMutex);
        for (const auto& query : queries) {
            // Reading comes before the check for visibility, as only the answer tells it.
            auto answer = query.read();
            if (!answer || (which == Which::Visible && !answer->isVisible))
                continue;
            answer->window.application
                = m_classes.application(answer->names, answer->window.process);
            windows.append(answer->window);
        }
        m_classes.forgetEntries();
        return windows;
    }

    static bool isListKept(const XDisplay& display)
    {
        return display.property(display.root(), "_NET_SUPPORTED")
            .contains(display.atom("_NET_CLIENT_LIST_STACKING"));
    }

    std::mutex m_classesMutex;
    WindowClasses m_classes;
};

}

DesktopWindows& DesktopWindows::real()
{
    // Never deleted, so it can still be used while other static objects are destroyed at the end
    // of the program.
    static auto* windows = new X11DesktopWindows;
    return *windows;
}

// Windows that are minimized already aren't among the visible ones, so they are not returned and
// restore() leaves them as they are.
QList<DesktopWindows::WindowId> DesktopWindows::minimizeOthers()
{
    const auto display = XDisplay::ofApplication();
    if (!display)
        return {};
    QList<WindowId> minimized;
    for (const auto& window : shared().visibleWindows().value_or(QList<Window>())) {
        const bool isOurs = window.process == QCoreApplication::applicationPid()
            || WebPanels::isProgram(ProcessFacts::executable(window.process));
        // Panels and the desktop itself are windows too.
        if (isOurs || window.kind != Window::Kind::Ordinary)
            continue;
        display->minimize(window.id);
        // The one in front is restored last, and so comes to the front again.
        minimized.prepend(window.id);
    }
    return minimized;
}

// Skips windows that have closed, and those that are no longer minimized because the user has
// brought them back. Each activation makes its window the latest in turn; if an earlier one of
// them ends up with the keys, activateInTurn() soon gives them to the last.
void DesktopWindows::restore(const QList<WindowId>& windows)
{
    const auto display = XDisplay::ofApplication();
    if (!display)
        return;
    const auto existing = display->property(display->root(), "_NET_CLIENT_LIST");
    for (const auto window : windows) {
        if (existing.contains(window) && display->isMinimized(window))
            activateInTurn(window);
    }
}
