#include "TevoltaHelper/Service/ClientCheck.h"

#include "Platform/Base/Files/RootOwned.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/SystemError.h"
#include "TevoltaHelper/Protocol/HelperService.h"
#include "TevoltaHelper/Protocol/PermittedClients.h"

#include <chrono>

namespace {

// The statuses in the log line of a refusal.
constexpr int anotherExecutable = EACCES;
constexpr int anotherUser = EPERM;
constexpr int spokeBeforeGreeting = EPROTO;

/// Any program may try to connect, as often as it likes. So that it can't fill the disk, the log
/// tells of the first refusals in each minute and counts the others.
class RefusalLog {
public:
    static void write(const QStringList& lines)
    {
        static auto* log = new RefusalLog;
        log->add(lines);
    }

private:
    void add(const QStringList& lines)
    {
        constexpr int toldInAMinute = 10;
        std::scoped_lock lock(m_mutex);
        const auto now = std::chrono::steady_clock::now();
        if (now - m_beginning > std::chrono::minutes(1)) {
            if (m_count > toldInAMinute) {
                Log::info("[RootHelper] ", m_count - toldInAMinute,
                    " more connections were refused within a minute");
            }
            m_beginning = now;
            m_count = 0;
        }
        if (++m_count > toldInAMinute)
            return;
        for (const auto& line : lines)
            Log::info("[RootHelper] ", line);
    }

    std::mutex m_mutex;
    std::chrono::steady_clock::time_point m_beginning;
    int m_count = 0;
};

QString rejection(pid_t process)
{
    return QStringLiteral("Connection REJECTED: PID=%1 failed code signing verification")
        .arg(process);
}

QStringList rejection(pid_t process, int status)
{
    return { QStringLiteral("PID=%1 failed requirement '%2', OSStatus=%3")
                 .arg(process)
                 .arg(HelperService::client)
                 .arg(status),
        rejection(process) };
}

/// 0 when this process may be served, else the reason.
int refusal(const MessageSocket::Peer& client, const PeerProcess& process,
    const PermittedClients& permitted)
{
    // The file itself counts: a path can show something else in a name space of the user's own.
    if (process.executable() != FileIdentity::of(permitted.application)
        || !isRootOwned(permitted.application))
        return anotherExecutable;
    if (!process.sharesOurProcessNumbers() || !permitted.permits(client.user))
        return anotherUser;
    return 0;
}

}

std::optional<ClientCheck> ClientCheck::accept(const MessageSocket& connection)
{
    const auto client = connection.peer();
    const auto request
        = QStringLiteral("New XPC connection request from PID: %1").arg(client.process);
    const auto refuse = [&](const QStringList& reasons) {
        RefusalLog::write(QStringList(request) + reasons);
        return std::nullopt;
    };

    auto process = PeerProcess::find(client.process);
    if (!process)
        return refuse({ QStringLiteral("Failed to get SecCode for PID: %1").arg(client.process) });
    const auto permitted = PermittedClients::stored();
    if (!permitted)
        return refuse({ rejection(client.process) });
    auto status = refusal(client, *process, *permitted);
    // A program can write a request and turn into the application by exec: all that is known of
    // the process is genuine then, only the waiting request gives it away.
    if (status == 0 && connection.hasWaitingBytes())
        status = spokeBeforeGreeting;
    if (status != 0)
        return refuse(rejection(client.process, status));
    Log::info("[RootHelper] ", request);
    Log::info("[RootHelper] Connection accepted: PID=", client.process,
        ", identifier=", HelperService::client);
    return ClientCheck(client, std::move(*process));
}

void ClientCheck::checkSender(const MessageSocket::Peer& sender) const
{
    if (sender == m_client && m_process.isRunning())
        return;
    const int status = sender.user == m_client.user ? anotherExecutable : anotherUser;
    RefusalLog::write(rejection(sender.process, status));
    throw SystemError(EACCES);
}

ClientCheck::ClientCheck(MessageSocket::Peer client, PeerProcess process)
    : m_client(client)
    , m_process(std::move(process))
{
}
