#include "Platform/Base/Session/LogoutWarning.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/BusService.h"

using namespace std::chrono_literals;

namespace {

/// Also that of Cinnamon and MATE.
const auto service = QStringLiteral("org.gnome.SessionManager");
const auto path = QStringLiteral("/org/gnome/SessionManager");

class LogoutWarning {
public:
    explicit LogoutWarning(const QString& work)
        : m_session(QDBusConnection::sessionBus(), service)
    {
        if (!m_session.isRunning())
            return;
        constexpr uint logout = 1;
        constexpr uint noWindow = 0;
        // The desktop refuses one that names nothing, as a plugin's window may do.
        const auto reason = work.isEmpty() ? Bundle::main().name() : work;
        // The work waits for the answer.
        constexpr auto timeLimit = 1s;
        try {
            const QVariantList request { Bundle::main().identifier(), noWindow, reason, logout };
            m_number = m_session.call(path, service, "Inhibit", request, timeLimit).value(0);
        } catch (const AppError& error) {
            Log::warning("[LogoutWarning] The session may end without a question: ", error);
        }
    }
    ~LogoutWarning()
    {
        if (!m_number.isValid())
            return;
        // A logout that waits for this goes on at once. Work that follows, as that of a submitted
        // form, needs a moment to be named.
        MainQueue::postAfter(2s, [session = m_session, number = m_number] {
            session.send(path, service, "Uninhibit", { number });
        });
    }
    LogoutWarning(const LogoutWarning&) = delete;
    LogoutWarning& operator=(const LogoutWarning&) = delete;

private:
    const BusService m_session;
    QVariant m_number;
};

}

std::shared_ptr<void> warnBeforeLogout(const QString& work)
{
    return std::make_shared<LogoutWarning>(work);
}

bool doesDesktopWarnBeforeLogout()
{
    return BusService(QDBusConnection::sessionBus(), service).isRunning();
}
