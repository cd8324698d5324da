#pragma once

#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Processes/PeerProcess.h"

/// Decides whom the helper serves: the installed application, run by a permitted user. Refusals
/// are logged.
class ClientCheck {
public:
    /// Judges a new connection; none when it is refused.
    static std::optional<ClientCheck> accept(const MessageSocket& connection);

    /// Throws unless the client itself, still running, has sent what just arrived.
    void checkSender(const MessageSocket::Peer& sender) const;

private:
    ClientCheck(MessageSocket::Peer client, PeerProcess process);

    MessageSocket::Peer m_client;
    PeerProcess m_process;
};
