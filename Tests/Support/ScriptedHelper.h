#pragma once

#include "Core/IPC/XPCConnectionManager.h"
#include "Tests/Support/Substitute.h"
#include "TevoltaHelper/Protocol/RootHelperProtocol.h"

#include <mutex>
#include <QStringList>

/// Plays the privileged helper and the way to it: records each operation and answers as it is told.
class ScriptedHelper : public XPCConnectionManager {
public:
    enum class Behaviour {
        /// Does the file operation, with the rights of the test.
        Works,
        AuthorizationRefused,
        InstallationFails,
        NoConnection,
        OperationFails,
        LinkBreaks,
    };

    explicit ScriptedHelper(Behaviour behaviour = Behaviour::Works);
    ~ScriptedHelper() override;

    /// Operation and main arguments, such as "copyItems a.txt → /target".
    QStringList operations() const;

    void getHelperConnection(ConnectionCompletion completion) override;
    void getHelperProxy(ErrorHandler onError, ProxyCompletion completion) override;
    void invalidateAllConnections() override { }

    std::atomic<Behaviour> behaviour;
    /// Runs before each operation: a test that isn't root can open here what root may enter.
    std::function<void()> prepare;
    /// Happens while the administrator's password is asked for.
    std::function<void()> whileAsked;

private:
    class Remote;

    mutable std::mutex m_mutex;
    QStringList m_operations;
    /// Each proxy is another one, but any of them can cancel a task.
    const std::shared_ptr<RootHelperProtocol> m_tasks;
    Substitute<XPCConnectionManager> m_substitute { *this };
};
