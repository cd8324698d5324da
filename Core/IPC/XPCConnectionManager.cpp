#include "Core/IPC/XPCConnectionManager.h"

#include "Core/IPC/HelperConnection.h"
#include "Core/IPC/HelperInstaller.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "TevoltaHelper/Protocol/HelperService.h"
#include "TevoltaHelper/Protocol/RootHelperProtocol.h"

#include <vector>

namespace {

using Connection = std::shared_ptr<HelperConnection>;

/// Keeps one connection. Its state belongs to one queue, on which all callbacks run; a second queue
/// waits for installations.
class RealConnectionManager : public XPCConnectionManager {
public:
    void getHelperConnection(ConnectionCompletion completion) override
    {
        m_queue.post([this, completion = std::move(completion)]() mutable {
            if (m_helperConnection)
                return completion(m_helperConnection);
            m_pendingRequests.push_back(std::move(completion));
            if (!std::exchange(m_isPreparing, true))
                prepareConnection();
        });
    }

    void getHelperProxy(ErrorHandler onError, ProxyCompletion completion) override
    {
        getHelperConnection([onError = std::move(onError), completion = std::move(completion)](
                                const Outcome<Connection>& connection) {
            if (connection && connection.value())
                return completion(proxy(*connection.value(), onError));
            Log::error("[XPCConnectionManager] Failed to get helper connection: ",
                connection.error() ? connection.errorText() : "unknown");
            completion(connection.error()
                    ? Outcome<std::shared_ptr<RootHelperProtocol>>(connection.error())
                    : std::shared_ptr<RootHelperProtocol>());
        });
    }

    void invalidateAllConnections() override
    {
        m_queue.post([this] {
            Log::info("[XPCConnectionManager] Invalidating all connections");
            if (const auto connection = std::exchange(m_helperConnection, nullptr))
                connection->invalidate();
        });
    }

private:
    /// Everybody who asks meanwhile gets the result of this one installation.
    void prepareConnection()
    {
        m_installationQueue.post([this] {
            const auto installed = Outcome<void>::of(HelperInstaller::ensureInstalled);
            m_queue.post([this, installed] {
                m_isPreparing = false;
                const auto requests = std::exchange(m_pendingRequests, {});
                if (installed)
                    m_helperConnection = createHelperConnection();
                const auto answer = installed ? Outcome<Connection>(m_helperConnection)
                                              : Outcome<Connection>(installed.error());
                for (const auto& completion : requests)
                    completion(answer);
            });
        });
    }

    Connection createHelperConnection()
    {
        const auto connection = std::make_shared<HelperConnection>(HelperService::socketPath());
        connection->resume([this, weak = std::weak_ptr(connection)](HelperConnection::End end) {
            m_queue.post([this, weak, end] {
                Log::info("[XPCConnectionManager] Helper connection ",
                    end == HelperConnection::End::Invalidated ? "invalidated" : "interrupted");
                // A late event of an old connection leaves the present one.
                if (m_helperConnection == weak.lock())
                    m_helperConnection = nullptr;
            });
        });
        Log::info("[XPCConnectionManager] Helper connection established");
        return connection;
    }

    static Outcome<std::shared_ptr<RootHelperProtocol>> proxy(
        const HelperConnection& connection, const ErrorHandler& onError)
    {
        auto proxy = connection.remoteObject([onError](HelperConnection::End end,
                                                 const std::exception_ptr& error) {
            Log::error("[XPCConnectionManager] Helper proxy error: ", error);
            if (!onError)
                return;
            // After a crash it comes back by itself.
            const auto text = end == HelperConnection::End::Interrupted
                ? localized("Root 权限助手意外退出，操作可能没有完成，也可能仍在进行。如果再次失"
                            "败，请到「设置 → 诊断」重新安装。")
                : localized("无法连接到 Root 权限助手。请到「设置 → 诊断」重新安装。");
            onError(std::make_exception_ptr(HelperLinkError(-2, text)));
        });
        if (!proxy)
            return std::make_exception_ptr(HelperLinkError(-1, "Failed to get helper proxy"));
        return proxy;
    }

    SerialQueue m_queue { "XPCConnectionManager" };
    SerialQueue m_installationQueue { "XPCConnectionManager.installation" };
    Connection m_helperConnection;
    std::vector<ConnectionCompletion> m_pendingRequests;
    bool m_isPreparing = false;
};

}

XPCConnectionManager& XPCConnectionManager::real()
{
    // Never destroyed: connections may end while the process exits.
    static auto* manager = new RealConnectionManager;
    return *manager;
}
