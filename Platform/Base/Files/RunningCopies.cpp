/*
 * Keeps one count for the whole process behind a mutex: each Entry raises it while it lives, and
 * the last to go takes the waiting completions and runs them. Stopping is only a flag, which a
 * copy has to ask for itself.
 */
#include "Platform/Base/Files/RunningCopies.h"

#include <atomic>
#include <mutex>
#include <vector>

namespace {

struct State {
    std::mutex mutex;
    int count = 0;
    std::atomic<bool> isStopped = false;
    std::vector<std::function<void()>> completions;
};

State& state()
{
    // Never destroyed: background queues may still copy while the process exits.
    static auto* state = new State;
    return *state;
}

}

bool RunningCopies::exist()
{
    std::scoped_lock lock(state().mutex);
    return state().count > 0;
}

void RunningCopies::stop() { state().isStopped = true; }

bool RunningCopies::areStopped() { return state().isStopped; }

void RunningCopies::whenDone(std::function<void()> completion)
{
    {
        std::scoped_lock lock(state().mutex);
        if (state().count > 0) {
            state().completions.push_back(std::move(completion));
            return;
        }
    }
    // Called without the lock, since the mutex isn't recursive and a completion may ask exist().
    completion();
}

RunningCopies::Entry::Entry()
{
    std::scoped_lock lock(state().mutex);
    ++state().count;
}

RunningCopies::Entry::~Entry()
{
    // Swapped out under the lock, so that each completion runs only once.
    std::vector<std::function<void()>> completions;
    {
        std::scoped_lock lock(state().mutex);
        if (--state().count == 0)
            completions.swap(state().completions);
    }
    for (const auto& completion : completions)
        completion();
}
