#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"
#include "Platform/Base/Web/NetworkInterfaces.h"

#include <functional>

/// The way from this machine to the internet. From any thread.
class NetworkPath : public Service<NetworkPath> {
public:
    struct State {
        bool isConnected = false;
        NetworkKind kind = NetworkKind::Other;
        /// Its user pays for what is transferred.
        bool isExpensive = false;

        bool operator==(const State&) const = default;
    };

    virtual State current() = 0;
    /// Calls now and after each change, on a thread of its own.
    virtual Disposable observe(std::function<void(const State& state)> handler) = 0;

    static NetworkPath& real();
};
