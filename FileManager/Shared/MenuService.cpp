/*
 * Asks the extension for menus over the session bus and tells it of clicks. menu() blocks its
 * caller until the reply or the time limit, whereas click() returns at once. When a question times
 * out, s_isHanging makes menu() return no rows immediately, until the ping from waitInBackground()
 * ends; s_changed may then make the file manager ask again. The answers to pings and clicks, like
 * the signals, arrive through the main loop of the file manager.
 */
#include "FileManager/Shared/MenuService.h"

#include "FileManager/Shared/ObjectPointer.h"

#include <gio/gio.h>

namespace {

// Serves as the name of the interface with Menu and Click, too.
constexpr auto serviceName = "net.brenlow.Tevolta.pro.FinderSync";
constexpr auto objectPath = "/net/brenlow/Tevolta/pro/FinderSync";
// File managers show nothing until they have the menu, so a hanging extension must be given up
// soon.
constexpr int timeLimitInMilliseconds = 500;

// Like ErrorFree, this needs no test for null, because unique_ptr doesn't call its deleter then.
struct VariantUnref {
    void operator()(GVariant* variant) const { g_variant_unref(variant); }
};
using Variant = std::unique_ptr<GVariant, VariantUnref>;

struct ErrorFree {
    void operator()(GError* error) const { g_error_free(error); }
};

/// Kept: in a program that doesn't use this connection itself, it would close behind each call, and
/// a click would get lost.
GDBusConnection* sessionBus()
{
    // A failure is kept as well: the bus then stays null as long as the program runs. ping() and
    // sendClick() don't test for that, so their callers must.
    static auto* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    return bus;
}

/// One text for all addresses: the bus would take long for thousands.
GVariant* fileList(const MenuTarget& target)
{
    const auto* text = target.files.c_str();
    // Without files this is an empty array, not one with an empty text. The result is floating:
    // menu() lets its message consume it, while click() takes ownership to use it twice.
    return g_variant_new_strv(&text, target.files.empty() ? 0 : 1);
}

void ping(int timeLimit, GAsyncReadyCallback answered, gpointer data)
{
    g_dbus_connection_call(sessionBus(), serviceName, objectPath, "org.freedesktop.DBus.Peer",
        "Ping", nullptr, nullptr, G_DBUS_CALL_FLAGS_NONE, timeLimit, nullptr, answered, data);
}

void sendClick(GVariant* click, GAsyncReadyCallback answered, gpointer data)
{
    g_dbus_connection_call(sessionBus(), serviceName, objectPath, serviceName, "Click", click,
        nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, answered, data);
}

/// An extension of an earlier version, which still runs, knows no times.
void sendAgainWithoutTime(GObject* bus, GAsyncResult* result, gpointer withoutTime)
{
    // Takes over the reference that click() left for this callback, so it is released on every
    // path.
    const Variant click(static_cast<GVariant*>(withoutTime));
    GError* failure = nullptr;
    const Variant reply(g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, &failure));
    const std::unique_ptr<GError, ErrorFree> error(failure);
    // Only this error tells that the click was not carried out. Sending again after a timeout, for
    // instance, might run the entry twice.
    if (g_error_matches(failure, G_DBUS_ERROR, G_DBUS_ERROR_UNKNOWN_METHOD))
        sendClick(click.get(), nullptr, nullptr);
}

// Does nothing by default, so it can be called before anyone observes.
void (*s_changed)() = [] {};

/// The extension has let a question lapse. Until it answers again nobody waits for it: some file
/// managers ask twice at every selection.
bool s_isHanging = false;

void answersAgain(GObject* bus, GAsyncResult* result, gpointer wasSmall)
{
    const Variant reply(g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, nullptr));
    // Must come before s_changed(), or a menu asked for from there would still be empty. A failed
    // ping resets it too, and the next question tries anew.
    s_isHanging = false;
    // A question about very many files may take too long each time.
    if (reply && wasSmall)
        s_changed();
}

void waitInBackground(const MenuTarget& target)
{
    // Counts the bytes of the text, not the files: 1000 addresses of 80 bytes are small, 2000 are
    // not. After a large question s_changed() is left out, since asking again could time out, ping
    // and ask in an endless round.
    constexpr size_t largestSmallQuestion = 100'000;
    s_isHanging = true;
    // G_MAXINT means no time limit, so the answer may come as late as it likes.
    ping(G_MAXINT, answersAgain, GINT_TO_POINTER(target.files.size() <= largestSmallQuestion));
}

}

std::string MenuRow::label() const
{
    if (isSeparator)
        return "────────";
    std::string label;
    // GTK takes a single underscore for the mark of a shortcut key, and two for a visible one:
    // "a_b" becomes "a__b".
    for (const char character : title)
        label.append(character == '_' ? 2 : 1, character);
    return label;
}

void MenuService::start()
{
    // Nobody needs the answer. The call lets the bus start the extension, if it can, before the
    // first menu is wanted.
    if (sessionBus())
        ping(-1, nullptr, nullptr);
}

void MenuService::observeChanges(void (*changed)())
{
    auto* bus = sessionBus();
    if (!bus)
        return;
    s_changed = changed;
    const auto hear = [](GDBusConnection*, const gchar*, const gchar*, const gchar*, const gchar*,
                          GVariant*, gpointer) { s_changed(); };
    // The bus filters by the service name, so this is heard only when the extension appears on the
    // bus, leaves it or is replaced.
    g_dbus_connection_signal_subscribe(bus, "org.freedesktop.DBus", "org.freedesktop.DBus",
        "NameOwnerChanged", "/org/freedesktop/DBus", serviceName, G_DBUS_SIGNAL_FLAGS_NONE, hear,
        nullptr, nullptr);
    g_dbus_connection_signal_subscribe(bus, serviceName, "org.freedesktop.DBus.Properties",
        "PropertiesChanged", objectPath, nullptr, G_DBUS_SIGNAL_FLAGS_NONE, hear, nullptr, nullptr);
}

std::vector<MenuRow> MenuService::menu(const MenuTarget& target)
{
    auto* bus = sessionBus();
    if (!bus || s_isHanging)
        return {};
    GError* failure = nullptr;
    // A reply of another type than the given one counts as a failure, so the unpacking below can
    // rely on its layout.
    const Variant reply(g_dbus_connection_call_sync(bus, serviceName, objectPath, serviceName,
        "Menu", g_variant_new("(ss@as)", target.kind, target.folder.c_str(), fileList(target)),
        G_VARIANT_TYPE("(a(ixssbb))"), G_DBUS_CALL_FLAGS_NONE, timeLimitInMilliseconds, nullptr,
        &failure));
    if (const std::unique_ptr<GError, ErrorFree> error { failure }) {
        // Other failures, such as a missing service, don't set s_isHanging, and the next menu is
        // asked for as usual.
        if (g_error_matches(failure, G_IO_ERROR, G_IO_ERROR_TIMED_OUT))
            waitInBackground(target);
        return {};
    }

    std::vector<MenuRow> rows;
    GVariantIter* iterator = nullptr;
    g_variant_get(reply.get(), "(a(ixssbb))", &iterator);
    gint32 parent;
    gint64 tag;
    const gchar* title;
    const gchar* icon;
    gboolean isEnabled, isSeparator;
    // "&s" lends texts that belong to the reply, which therefore has to outlive this loop; the
    // rows hold copies.
    while (g_variant_iter_next(
        iterator, "(ix&s&sbb)", &parent, &tag, &title, &icon, &isEnabled, &isSeparator))
        rows.push_back({ parent, tag, title, icon, isEnabled != FALSE, isSeparator != FALSE });
    g_variant_iter_free(iterator);
    return rows;
}

void MenuService::click(gint64 tag, const MenuTarget& target)
{
    if (!sessionBus())
        return;
    // Both forms of the click share this list. The one without time must be owned as well, because
    // it waits for the reply to the first.
    const Variant files(g_variant_ref_sink(fileList(target)));
    auto* withoutTime
        = g_variant_new("(xs@asb)", tag, target.folder.c_str(), files.get(), target.isFolderShown);
    sendClick(g_variant_new("(xs@asbx)", tag, target.folder.c_str(), files.get(),
                  target.isFolderShown, g_get_monotonic_time()),
        sendAgainWithoutTime, g_variant_ref_sink(withoutTime));
}
