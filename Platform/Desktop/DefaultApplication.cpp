/*
 * Asks GIO for the default application of a MIME type and finds its desktop entry by id.
 */
#include "Platform/Desktop/DefaultApplication.h"

#include <gio/gio.h>
#include <memory>

std::optional<DesktopEntry> defaultApplication(const QString& mimeType)
{
    // The caller owns the returned reference. `false` also admits applications that can't open
    // URIs.
    const std::unique_ptr<GAppInfo, decltype(&g_object_unref)> application(
        g_app_info_get_default_for_type(mimeType.toUtf8().constData(), false), &g_object_unref);
    const auto* id = application ? g_app_info_get_id(application.get()) : nullptr;
    return id ? DesktopEntries::withId(QString::fromUtf8(id)) : std::nullopt;
}
