#pragma once

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Session/BusService.h"

/// The system's service for sessions and sleep.
class LoginService : public BusService {
public:
    LoginService();

    /// "block" prevents "idle" or "sleep" as long as the descriptor is open, "delay" puts it off
    /// for some seconds. Throws when the service refuses.
    std::shared_ptr<FileDescriptor> inhibit(
        const QString& what, const QString& reason, const QString& mode) const;
    /// Calls before the machine falls asleep and after it has woken up.
    Disposable observeSleep(std::function<void(bool fallsAsleep)> handler) const;
    /// Of a device such as "intel_backlight", in its own steps. Throws when the service refuses.
    void setBacklight(const QString& device, uint brightness) const;
};
