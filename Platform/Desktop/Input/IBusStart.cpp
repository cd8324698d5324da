/*
 * Delays the start, if IBus is the chosen input method, until its name has an owner on the session
 * bus. It asks through GLib, and gives up when the time is over or there is no bus.
 */
#include "Platform/Desktop/Input/IBusStart.h"

#include <gio/gio.h>
#include <memory>
#include <QByteArray>
#include <thread>

using namespace std::chrono_literals;

namespace {

bool isIBusThere(GDBusConnection& bus)
{
    const std::unique_ptr<GVariant, decltype(&g_variant_unref)> answer(
        g_dbus_connection_call_sync(&bus, "org.freedesktop.DBus", "/org/freedesktop/DBus",
            "org.freedesktop.DBus", "NameHasOwner", g_variant_new("(s)", "org.freedesktop.IBus"),
            G_VARIANT_TYPE("(b)"), G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr),
        &g_variant_unref);
    // Stays false when the call fails, so an error counts as "not yet there".
    gboolean isThere = false;
    if (answer)
        g_variant_get(answer.get(), "(b)", &isThere);
    return isThere;
}

}

void awaitIBus(std::chrono::milliseconds longestWait)
{
    if (qgetenv("QT_IM_MODULE") != "ibus")
        return;
    const std::unique_ptr<GDBusConnection, decltype(&g_object_unref)> bus(
        g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr), &g_object_unref);
    if (!bus)
        return;
    // The end of the session would end this process at once.
    g_dbus_connection_set_exit_on_close(bus.get(), false);
    constexpr auto pause = 100ms;
    // Only the pauses are counted, not the calls. With 250 ms it asks at 0, 100 and 200, and gives
    // up after the third pause.
    for (auto waited = 0ms; waited < longestWait && !isIBusThere(*bus); waited += pause)
        std::this_thread::sleep_for(pause);
}
