#pragma once

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/Outcome.h"

#include <chrono>
#include <functional>
#include <QPointer>

/// Work for the main thread, the one that the application object lives on.
///
/// Tasks start in posting order, also while a dialog's own event loop runs: a task may start
/// before an earlier one has ended. No task should wait for a person there: questions answer
/// through a completion.
class MainQueue {
public:
    using Task = std::function<void()>;

    static void post(Task task);
    static Disposable postAfter(std::chrono::milliseconds delay, Task task);

    /// An object of the main thread whose work is dropped when it has gone.
    using Sender = QPointer<const QObject>;
    static void post(const Sender& sender, Task task);
    static Disposable postAfter(const Sender& sender, std::chrono::milliseconds delay, Task task);

    static bool isCurrent();

    /// Runs the work on the main thread, at once when already there, else while the caller waits.
    /// Answers what the work returns or throws.
    template <class Work> static auto sync(Work&& work) -> std::invoke_result_t<Work>
    {
        using Result = std::invoke_result_t<Work>;
        if (isCurrent())
            return std::forward<Work>(work)();
        Answer<Outcome<Result>> answer;
        post([&work, answer] { answer.give(Outcome<Result>::of(work)); });
        return answer.wait().value();
    }
};
