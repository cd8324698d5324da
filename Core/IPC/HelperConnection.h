#pragma once

#include <functional>
#include <memory>
#include <QString>

class RootHelperProtocol;

/// One link to the privileged helper. Only a service that runs as root is trusted.
class HelperConnection {
public:
    /// How it ended: the helper left, or the link was closed here or never came about.
    enum class End { Interrupted, Invalidated };
    /// Called for each call that gets no reply because the link broke.
    using ErrorHandler = std::function<void(End, std::exception_ptr)>;

    explicit HelperConnection(QString socketPath);
    ~HelperConnection();

    /// Starts connecting in the background, for some seconds while no helper listens yet. The
    /// handler hears of the end once, before any call fails.
    void resume(std::function<void(End)> onEnd);
    /// None when the link has ended. What is called before it stands waits for it.
    std::shared_ptr<RootHelperProtocol> remoteObject(ErrorHandler onError) const;
    void invalidate();

private:
    struct State;
    std::shared_ptr<State> m_state;
};
