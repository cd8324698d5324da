#include "Platform/Base/Queues/MainQueue.h"

#include "Platform/Base/Queues/EventLoopQueue.h"
#include "Platform/Base/Queues/TaskRunner.h"

#include <QCoreApplication>
#include <QThread>
#include <QTimer>

namespace {

EventLoopQueue& mainThread()
{
    // Never destroyed: workers may still post while the process exits.
    static auto* queue = [] {
        // A worker may be the first to post.
        const auto* application = QCoreApplication::instance();
        return new EventLoopQueue(application ? application->thread() : QThread::currentThread());
    }();
    return *queue;
}

MainQueue::Task unlessGone(const MainQueue::Sender& sender, MainQueue::Task task)
{
    return [sender, task = std::move(task)] {
        if (sender)
            task();
    };
}

}

void MainQueue::post(Task task) { mainThread().post(std::move(task)); }

void MainQueue::post(const Sender& sender, Task task) { post(unlessGone(sender, std::move(task))); }

Disposable MainQueue::postAfter(std::chrono::milliseconds delay, Task task)
{
    auto cancelled = std::make_shared<std::atomic<bool>>(false);
    post([delay, cancelled, task = std::move(task)] {
        QTimer::singleShot(delay, Qt::PreciseTimer, &mainThread(), [cancelled, task] {
            if (!*cancelled)
                runTask(task);
        });
    });
    return Disposable([cancelled] { *cancelled = true; });
}

Disposable MainQueue::postAfter(const Sender& sender, std::chrono::milliseconds delay, Task task)
{
    return postAfter(delay, unlessGone(sender, std::move(task)));
}

bool MainQueue::isCurrent()
{
    const auto* application = QCoreApplication::instance();
    return application && application->thread() == QThread::currentThread();
}
