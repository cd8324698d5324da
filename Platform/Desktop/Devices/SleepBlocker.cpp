#include "Platform/Desktop/Devices/SleepBlocker.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Desktop/Devices/LoginService.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <cerrno>
#include <vector>
#include <xcb/screensaver.h>

namespace {

/// A request to a service of the desktop, which takes it back by its number.
class DesktopInhibition {
public:
    DesktopInhibition(const QString& name, QString path, const QString& reason)
        : m_service(QDBusConnection::sessionBus(), name)
        , m_path(std::move(path))
        , m_interface(name == "org.freedesktop.PowerManagement" ? name + ".Inhibit" : name)
        , m_number(m_service.call(m_path, m_interface, "Inhibit", { Bundle::main().name(), reason })
                       .value(0))
    {
    }
    ~DesktopInhibition() { m_service.send(m_path, m_interface, "UnInhibit", { m_number }); }
    DesktopInhibition(const DesktopInhibition&) = delete;
    DesktopInhibition& operator=(const DesktopInhibition&) = delete;

private:
    const BusService m_service;
    const QString m_path;
    const QString m_interface;
    const QVariant m_number;
};

/// The server blanks no screen while this connection is open.
std::shared_ptr<void> suspendBlanking()
{
    auto display = XDisplay::open();
    if (!display || !display->has(xcb_screensaver_id))
        return nullptr;
    // The server takes the request only from those who have told which version they speak.
    const OwnedReply<xcb_screensaver_query_version_reply_t> version(
        xcb_screensaver_query_version_reply(display->connection(),
            xcb_screensaver_query_version(display->connection(), 1, 1), nullptr));
    const OwnedReply<xcb_generic_error_t> refusal(xcb_request_check(
        display->connection(), xcb_screensaver_suspend_checked(display->connection(), 1)));
    return version && !refusal ? std::make_shared<XDisplay>(std::move(*display)) : nullptr;
}

class DesktopSleepBlocker : public SleepBlocker {
public:
    std::shared_ptr<void> block(Target target, const QString& reason) override
    {
        Attempts machine;
        machine.add(m_login.isOffered(), [&] { return m_login.inhibit("idle", reason, "block"); });
        machine.addService(
            "org.freedesktop.PowerManagement", "/org/freedesktop/PowerManagement/Inhibit", reason);
        if (target == Target::Machine)
            return machine.result();

        Attempts display;
        display.addService("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", reason);
        if (auto suspension = suspendBlanking())
            display.locks.push_back(std::move(suspension));
        auto lock = display.result();
        machine.locks.push_back(std::move(lock));
        return machine.result();
    }

private:
    /// Desktops listen to different services, so all are asked and one that accepts is enough.
    struct Attempts {
        std::vector<std::shared_ptr<void>> locks {};
        bool isRefused = false;

        template <class Work> void add(bool isOffered, Work&& work)
        {
            if (!isOffered)
                return;
            try {
                locks.push_back(work());
            } catch (const AppError&) {
                isRefused = true;
            }
        }
        void addService(const QString& name, const QString& path, const QString& reason)
        {
            add(BusService(QDBusConnection::sessionBus(), name).isOffered(),
                [&] { return std::make_shared<DesktopInhibition>(name, path, reason); });
        }
        std::shared_ptr<void> result() const
        {
            if (locks.empty())
                throw AppError("SleepBlocker", isRefused ? -EACCES : -ENOSYS);
            return std::make_shared<std::vector<std::shared_ptr<void>>>(locks);
        }
    };

    const LoginService m_login;
};

}

SleepBlocker& SleepBlocker::real()
{
    static auto* blocker = new DesktopSleepBlocker;
    return *blocker;
}
