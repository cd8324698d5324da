#include "FileManager/Shared/MenuService.h"

#include "FileManager/Shared/ObjectPointer.h"

#include <gio/gio.h>

namespace {

constexpr auto serviceName = "net.brenlow.Tevolta.pro.FinderSync";
constexpr auto objectPath = "/net/brenlow/Tevolta/pro/FinderSync";
// File managers show nothing until they have the menu, so a hanging extension must be given up
// soon.
constexpr int timeLimitInMilliseconds = 500;

struct VariantUnref {
    void operator()(GVariant* variant) const { g_variant_unref(variant); }
};

ObjectPointer<GDBusConnection> sessionBus()
{
    return ObjectPointer<GDBusConnection>(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
}

/// One text for all addresses: the bus would take long for thousands.
GVariant* fileList(const MenuTarget& target)
{
    const auto* text = target.files.c_str();
    return g_variant_new_strv(&text, target.files.empty() ? 0 : 1);
}

}

void MenuService::start()
{
    if (const auto bus = sessionBus())
        g_dbus_connection_call(bus.get(), serviceName, objectPath, "org.freedesktop.DBus.Peer",
            "Ping", nullptr, nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
}

std::vector<MenuRow> MenuService::menu(const MenuTarget& target)
{
    const auto bus = sessionBus();
    if (!bus)
        return {};
    const std::unique_ptr<GVariant, VariantUnref> reply(
        g_dbus_connection_call_sync(bus.get(), serviceName, objectPath, serviceName, "Menu",
            g_variant_new("(ss@as)", target.kind, target.folder.c_str(), fileList(target)),
            G_VARIANT_TYPE("(a(ixssbb))"), G_DBUS_CALL_FLAGS_NONE, timeLimitInMilliseconds, nullptr,
            nullptr));
    if (!reply)
        return {};

    std::vector<MenuRow> rows;
    GVariantIter* iterator = nullptr;
    g_variant_get(reply.get(), "(a(ixssbb))", &iterator);
    gint32 parent;
    gint64 tag;
    const gchar* title;
    const gchar* icon;
    gboolean isEnabled, isSeparator;
    while (g_variant_iter_next(
        iterator, "(ix&s&sbb)", &parent, &tag, &title, &icon, &isEnabled, &isSeparator))
        rows.push_back({ parent, tag, title, icon, isEnabled != FALSE, isSeparator != FALSE });
    g_variant_iter_free(iterator);
    return rows;
}

void MenuService::click(gint64 tag, const MenuTarget& target)
{
    if (const auto bus = sessionBus())
        g_dbus_connection_call(bus.get(), serviceName, objectPath, serviceName, "Click",
            g_variant_new(
                "(xs@asb)", tag, target.folder.c_str(), fileList(target), target.isFolderShown),
            nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
}
