#pragma once

#include <QString>

/// Opens the settings of the user's desktop; false when there are none. A page is what GNOME calls
/// it, such as "bluetooth"; others begin with their first one.
bool openDesktopSettings(const QString& page = {});
