#include "Platform/Desktop/Devices/SleepBlocker.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Desktop/Devices/LoginService.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <cerrno>
#include <vector>
#include <xcb/screensaver.h>

namespace {

/// Who keeps the machine or its display awake in a kind of desktop.
struct Keeper {
    QString name;
    QString path;
    QString interface = name;
    QString end = "UnInhibit";
    /// Some also ask for a window and for what shall not happen.
    std::optional<uint> actions = {};

    QVariantList arguments(const QString& reason) const
    {
        const auto application = Bundle::main().name();
        return actions ? QVariantList { application, 0U, reason, *actions }
                       : QVariantList { application, reason };
    }
};

/// A request to one of them, which takes it back by its number.
class DesktopInhibition {
public:
    DesktopInhibition(Keeper keeper, const QString& reason)
        : m_keeper(std::move(keeper))
        , m_service(QDBusConnection::sessionBus(), m_keeper.name)
        , m_number(
              m_service
                  .call(m_keeper.path, m_keeper.interface, "Inhibit", m_keeper.arguments(reason))
                  .value(0))
    {
    }
    ~DesktopInhibition()
    {
        m_service.send(m_keeper.path, m_keeper.interface, m_keeper.end, { m_number });
    }
    DesktopInhibition(const DesktopInhibition&) = delete;
    DesktopInhibition& operator=(const DesktopInhibition&) = delete;

private:
    const Keeper m_keeper;
    const BusService m_service;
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
        machine.addKeeper({ .name = "org.freedesktop.PowerManagement",
                              .path = "/org/freedesktop/PowerManagement/Inhibit",
                              .interface = "org.freedesktop.PowerManagement.Inhibit" },
            reason);
        // GNOME, Cinnamon and MATE sleep by their own clock, whatever others were told.
        constexpr uint sleep = 4;
        constexpr uint blanking = 8;
        machine.addKeeper({ .name = "org.gnome.SessionManager",
                              .path = "/org/gnome/SessionManager",
                              .end = "Uninhibit",
                              .actions = target == Target::Display ? sleep | blanking : sleep },
            reason);
        if (target == Target::Machine)
            return machine.result();

        Attempts display;
        display.addKeeper(
            { .name = "org.freedesktop.ScreenSaver", .path = "/org/freedesktop/ScreenSaver" },
            reason);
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
        void addKeeper(const Keeper& keeper, const QString& reason)
        {
            add(BusService(QDBusConnection::sessionBus(), keeper.name).isOffered(),
                [&] { return std::make_shared<DesktopInhibition>(keeper, reason); });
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
