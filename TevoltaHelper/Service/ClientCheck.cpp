#include "TevoltaHelper/Service/ClientCheck.h"

#include "Platform/Base/Files/RootOwned.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/SystemError.h"
#include "TevoltaHelper/Protocol/HelperService.h"
#include "TevoltaHelper/Protocol/PermittedClients.h"

namespace {

// The statuses in the log line of a refusal.
constexpr int anotherExecutable = EACCES;
constexpr int anotherUser = EPERM;
constexpr int spokeBeforeGreeting = EPROTO;

void logRejection(pid_t process)
{
    Log::info(
        "[RootHelper] Connection REJECTED: PID=", process, " failed code signing verification");
}

void logRejection(pid_t process, int status)
{
    Log::info("[RootHelper] PID=", process, " failed requirement '", HelperService::client,
        "', OSStatus=", status);
    logRejection(process);
}

/// 0 when this process may be served, else the reason.
int refusal(const MessageSocket::Peer& client, const PeerProcess& process,
    const PermittedClients& permitted)
{
    // The file itself counts: a path can show something else in a name space of the user's own.
    if (process.executable() != FileIdentity::of(permitted.application)
        || !isRootOwned(permitted.application))
        return anotherExecutable;
    if (!process.sharesOurProcessNumbers() || !permitted.users.contains(client.user))
        return anotherUser;
    return 0;
}

}

std::optional<ClientCheck> ClientCheck::accept(const MessageSocket& connection)
{
    const auto client = connection.peer();
    Log::info("[RootHelper] New XPC connection request from PID: ", client.process);

    auto process = PeerProcess::find(client.process);
    if (!process) {
        Log::info("[RootHelper] Failed to get SecCode for PID: ", client.process);
        return std::nullopt;
    }
    const auto permitted = PermittedClients::stored();
    if (!permitted) {
        logRejection(client.process);
        return std::nullopt;
    }
    auto status = refusal(client, *process, *permitted);
    // A program can write a request and turn into the application by exec: all that is known of
    // the process is genuine then, only the waiting request gives it away.
    if (status == 0 && connection.hasWaitingBytes())
        status = spokeBeforeGreeting;
    if (status != 0) {
        logRejection(client.process, status);
        return std::nullopt;
    }
    Log::info("[RootHelper] Connection accepted: PID=", client.process,
        ", identifier=", HelperService::client);
    return ClientCheck(client, std::move(*process));
}

void ClientCheck::checkSender(const MessageSocket::Peer& sender) const
{
    if (sender == m_client && m_process.isRunning())
        return;
    logRejection(sender.process, sender.user == m_client.user ? anotherExecutable : anotherUser);
    throw SystemError(EACCES);
}

ClientCheck::ClientCheck(MessageSocket::Peer client, PeerProcess process)
    : m_client(client)
    , m_process(std::move(process))
{
}
