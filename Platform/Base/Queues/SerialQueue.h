#pragma once

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/Outcome.h"

#include <chrono>
#include <functional>
#include <memory>
#include <QString>

/// A thread of its own that runs tasks one after the other, in posting order. What was posted
/// still runs after the queue object has gone.
class SerialQueue {
public:
    using Task = std::function<void()>;

    /// Debuggers show the end of the label. The thread's stack is as large as usual, or has that
    /// many bytes.
    explicit SerialQueue(QString label, std::optional<size_t> stackSize = std::nullopt);
    ~SerialQueue();
    SerialQueue(const SerialQueue&) = delete;
    SerialQueue& operator=(const SerialQueue&) = delete;

    /// The answer cancels the task, as long as it hasn't started.
    Disposable post(Task task);
    Disposable postAfter(std::chrono::milliseconds delay, Task task);
    /// The first call comes after one interval; missed ones merge into one.
    Disposable repeat(std::chrono::milliseconds interval, Task task);

    /// Does the calling code run on this queue?
    bool isCurrent() const;

    /// Runs the work on the queue while the caller waits; at once when already there.
    template <class Work> auto sync(Work&& work) -> std::invoke_result_t<Work>
    {
        using Result = std::invoke_result_t<Work>;
        if (isCurrent())
            return std::forward<Work>(work)();
        Answer<Outcome<Result>> answer;
        post([&work, answer] { answer.give(Outcome<Result>::of(work)); });
        return answer.wait().value();
    }

private:
    struct State;
    std::shared_ptr<State> m_state;
};
