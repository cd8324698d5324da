#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>

/// Work on the main thread, one after the other: the next task starts when the one before has
/// returned, its dialogs included.
class MainSequence {
public:
    void post(std::function<void()> task);

private:
    struct State {
        std::mutex mutex;
        std::deque<std::function<void()>> tasks;
        bool isRunning = false;
    };
    static void runNext(const std::shared_ptr<State>& state);

    std::shared_ptr<State> m_state = std::make_shared<State>();
};
