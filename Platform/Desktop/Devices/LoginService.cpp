#include "Platform/Desktop/Devices/LoginService.h"

#include "Platform/Base/Bundle.h"

#include <fcntl.h>
#include <QDBusUnixFileDescriptor>

namespace {

const auto managerPath = QStringLiteral("/org/freedesktop/login1");
const auto managerInterface = QStringLiteral("org.freedesktop.login1.Manager");

}

LoginService::LoginService()
    : BusService(QDBusConnection::systemBus(), "org.freedesktop.login1")
{
}

std::shared_ptr<FileDescriptor> LoginService::inhibit(
    const QString& what, const QString& reason, const QString& mode) const
{
    const auto answer = call(
        managerPath, managerInterface, "Inhibit", { what, Bundle::main().name(), reason, mode });
    const auto lock = answer.value(0).value<QDBusUnixFileDescriptor>();
    return std::make_shared<FileDescriptor>(fcntl(lock.fileDescriptor(), F_DUPFD_CLOEXEC, 0));
}

Disposable LoginService::observeSleep(std::function<void(bool fallsAsleep)> handler) const
{
    return observe(managerPath, managerInterface, "PrepareForSleep",
        [handler = std::move(handler)](
            const QDBusMessage& signal) { handler(signal.arguments().value(0).toBool()); });
}

void LoginService::setBacklight(const QString& device, uint brightness) const
{
    call(managerPath + "/session/auto", "org.freedesktop.login1.Session", "SetBrightness",
        { "backlight", device, brightness });
}
