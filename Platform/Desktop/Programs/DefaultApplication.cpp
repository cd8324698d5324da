/*
 * Asks GIO which application opens a MIME type, and looks up its desktop entry.
 */
#include "Platform/Desktop/Programs/DefaultApplication.h"

#include <gio/gio.h>
#include <memory>

QString defaultApplicationId(const QString& mimeType)
{
    // False also admits applications that take only paths, no URIs. A null result is never
    // unreferenced.
    const std::unique_ptr<GAppInfo, decltype(&g_object_unref)> application(
        g_app_info_get_default_for_type(mimeType.toUtf8().constData(), false), &g_object_unref);
    return application ? QString::fromUtf8(g_app_info_get_id(application.get())) : QString();
}

std::optional<DesktopEntry> defaultApplication(const QString& mimeType)
{
    const auto id = defaultApplicationId(mimeType);
    return id.isEmpty() ? std::nullopt : DesktopEntries::withId(id);
}
