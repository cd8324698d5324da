#pragma once

#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <memory>

class HelperConnection;
class RootHelperProtocol;

/// There is no link to the helper, or it broke before the reply.
class HelperLinkError : public AppError {
public:
    HelperLinkError(int code, const QString& text)
        : AppError("XPCConnectionManager", code, text)
    {
    }
};

/// The application's way to the privileged helper, which is installed on first use. All answers
/// arrive on a background queue and must not block it.
class XPCConnectionManager : public Service<XPCConnectionManager> {
public:
    using ConnectionCompletion
        = std::function<void(const Outcome<std::shared_ptr<HelperConnection>>&)>;
    /// A null pointer: there is no helper, for no known reason.
    using ProxyCompletion
        = std::function<void(const Outcome<std::shared_ptr<RootHelperProtocol>>&)>;
    /// Called once for each call that gets no reply because the link broke.
    using ErrorHandler = std::function<void(std::exception_ptr)>;

    static XPCConnectionManager& real();

    virtual void getHelperConnection(ConnectionCompletion completion) = 0;
    virtual void getHelperProxy(ErrorHandler onError, ProxyCompletion completion) = 0;
    /// After a reinstallation: running calls fail, the next one connects anew.
    virtual void invalidateAllConnections() = 0;
};
