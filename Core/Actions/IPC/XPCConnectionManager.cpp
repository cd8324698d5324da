#include "Core/Actions/IPC/XPCConnectionManager.h"

namespace {

/// There is no helper program yet to connect to.
class NoHelper : public XPCConnectionManager {
public:
    void getHelperConnection(ConnectionCompletion completion) override
    {
        completion(std::shared_ptr<HelperConnection>());
    }
    void getHelperProxy(ErrorHandler, ProxyCompletion completion) override
    {
        completion(std::shared_ptr<RootHelperProtocol>());
    }
    void invalidateAllConnections() override { }
};

}

XPCConnectionManager& XPCConnectionManager::real()
{
    static auto* manager = new NoHelper;
    return *manager;
}
