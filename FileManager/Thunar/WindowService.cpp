/*
 * Offers Thunar's windows to other programs on the session's bus. serve registers one object,
 * whose calls arrive in answer and are passed on by name to a function that unpacks the arguments,
 * asks selectFileAt or ShownFolders, and sends one reply.
 */
#include "FileManager/Thunar/WindowService.h"

#include "FileManager/Thunar/PointedFile.h"
#include "FileManager/Thunar/ShownFolders.h"

namespace {

constexpr auto objectPath = "/net/brenlow/Tevolta/pro/Thunar";
// GDBus checks the arguments of a call against this text before it hands them on, so the functions
// below unpack them without a test. A signature that changes here has to change in their format
// strings too.
constexpr auto interfaceDescription = R"(<node>
    <interface name="net.brenlow.Tevolta.pro.Thunar">
        <method name="SelectFileAt">
            <arg name="window" type="u" direction="in"/>
            <arg name="x" type="i" direction="in"/>
            <arg name="y" type="i" direction="in"/>
            <arg name="isSelected" type="b" direction="out"/>
            <arg name="addresses" type="as" direction="out"/>
        </method>
        <method name="SelectFiles">
            <arg name="addresses" type="as" direction="in"/>
        </method>
        <method name="ShowFiles">
            <arg name="addresses" type="as" direction="in"/>
            <arg name="time" type="u" direction="in"/>
            <arg name="isDone" type="b" direction="out"/>
        </method>
        <method name="ShownFolders">
            <arg name="addresses" type="as" direction="out"/>
        </method>
    </interface>
</node>)";

GVariant* asList(const std::vector<std::string>& texts)
{
    GVariantBuilder list;
    // With the type given, a list without texts is valid too. The result is a floating reference,
    // which the "@as" of the callers takes over.
    g_variant_builder_init(&list, G_VARIANT_TYPE_STRING_ARRAY);
    for (const auto& text : texts)
        g_variant_builder_add(&list, "s", text.c_str());
    return g_variant_builder_end(&list);
}

void answerSelectFileAt(GVariant* arguments, GDBusMethodInvocation* call)
{
    guint32 window = 0;
    gint32 x = 0;
    gint32 y = 0;
    g_variant_get(arguments, "(uii)", &window, &x, &y);
    // Two outcomes are kept apart: a point without a file is a normal reply with false and an
    // empty list, while a window or view that can't be read is an error.
    if (const auto file = selectFileAt(window, x, y))
        g_dbus_method_invocation_return_value(
            call, g_variant_new("(b@as)", gboolean(file->isSelected), asList(file->addresses)));
    else
        g_dbus_method_invocation_return_error_literal(
            call, G_DBUS_ERROR, G_DBUS_ERROR_NOT_SUPPORTED, "Unknown window or view");
}

std::vector<std::string> firstList(GVariant* arguments)
{
    const gchar** texts = nullptr;
    // This format allocates the array alone, ending in null, while the texts still belong to
    // arguments. Hence they are copied, and just the array is freed.
    g_variant_get_child(arguments, 0, "^a&s", &texts);
    std::vector<std::string> addresses;
    for (auto* text = texts; *text; ++text)
        addresses.emplace_back(*text);
    g_free(texts);
    return addresses;
}

void answerSelectFiles(GVariant* arguments, GDBusMethodInvocation* call)
{
    ShownFolders::select(firstList(arguments));
    // The reply doesn't wait for the selection, which a timer makes later.
    g_dbus_method_invocation_return_value(call, nullptr);
}

void answerShowFiles(GVariant* arguments, GDBusMethodInvocation* call)
{
    guint32 time = 0;
    g_variant_get_child(arguments, 1, "u", &time);
    auto* window = ShownFolders::select(firstList(arguments));
    // The caller's time goes along because a window manager may refuse to raise a window without a
    // recent one.
    if (window)
        gtk_window_present_with_time(window, time);
    // Says that a window was found, not that the files are selected in it.
    g_dbus_method_invocation_return_value(call, g_variant_new("(b)", gboolean(window != nullptr)));
}

void answerShownFolders(GDBusMethodInvocation* call)
{
    g_dbus_method_invocation_return_value(
        call, g_variant_new("(@as)", asList(ShownFolders::all())));
}

void answer(GDBusConnection*, const gchar*, const gchar*, const gchar*, const gchar* method,
    GVariant* arguments, GDBusMethodInvocation* call, gpointer)
{
    // GDBus lets through only methods that the description names, so the last branch is left for
    // ShownFolders. A method added there needs its own branch, or it would end up in that one.
    const std::string name = method;
    if (name == "SelectFileAt")
        answerSelectFileAt(arguments, call);
    else if (name == "SelectFiles")
        answerSelectFiles(arguments, call);
    else if (name == "ShowFiles")
        answerShowFiles(arguments, call);
    else
        answerShownFolders(call);
}

}

void WindowService::serve()
{
    // Thunar keeps the connection, and the object on it, until it ends.
    const ObjectPointer<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    auto* description = g_dbus_node_info_new_for_xml(interfaceDescription, nullptr);
    static const GDBusInterfaceVTable functions { answer, nullptr, nullptr, {} };
    // Without a session bus nothing is registered, and Thunar runs on without the service.
    if (bus)
        g_dbus_connection_register_object(bus.get(), objectPath, description->interfaces[0],
            &functions, nullptr, nullptr, nullptr);
    // The registration holds its own reference to the interface, so the description can go.
    g_dbus_node_info_unref(description);
}
