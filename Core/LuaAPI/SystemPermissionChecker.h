#pragma once

#include "Core/LuaAPI/SystemCapability.h"
#include "Platform/Base/Queues/Rx.h"

enum class SystemPermissionStatus { Authorized, Denied, NotDetermined, Restricted };

/// Does the system let the application do this? From any thread.
class SystemPermissionChecker {
public:
    /// Waits for the first word about Bluetooth, though never on the main thread.
    static SystemPermissionStatus status(SystemCapability capability);
    static bool isAuthorized(SystemCapability capability);
    /// False after telling the user what is missing, and to whom; the caller waits meanwhile.
    static bool ensurePermission(SystemCapability capability, const QString& plugin);
    /// Why a capability that isn't authorized doesn't work.
    static QString obstacle(SystemCapability capability);
    static void openSettings(SystemCapability capability);
    /// Later changes only, not the present status.
    static Observable<SystemPermissionStatus> statusChanges(SystemCapability capability);
};
