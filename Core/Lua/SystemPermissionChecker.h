#pragma once

#include "Core/Lua/SystemCapability.h"

#include <QString>

QString displayName(SystemCapability capability);

/// Does the system let the application do this?
class SystemPermissionChecker {
public:
    static bool isAuthorized(SystemCapability capability);
    /// False after telling the user where to allow it; the caller waits meanwhile.
    static bool ensurePermission(SystemCapability capability);
};
