#include "Platform/Base/Queues/MainQueue.h"

#include "Platform/Base/Queues/TaskRunner.h"

#include <deque>
#include <QAbstractEventDispatcher>
#include <QCoreApplication>
#include <QEvent>
#include <QThread>
#include <QTimer>

namespace {

/// Lives on the main thread and runs one waiting task for each wake-up event. The tasks are kept
/// here and not in the events, so that the hand-over happens under a lock of our own.
class Receiver : public QObject {
public:
    static Receiver& shared()
    {
        // Never destroyed: workers may still post while the process exits.
        static auto* receiver = new Receiver;
        return *receiver;
    }

    void post(MainQueue::Task task)
    {
        {
            std::scoped_lock lock(m_mutex);
            m_tasks.push_back(std::move(task));
        }
        QCoreApplication::postEvent(this, new QEvent(QEvent::User));
    }

protected:
    bool event(QEvent* event) override
    {
        if (event->type() != QEvent::User)
            return QObject::event(event);
        MainQueue::Task task;
        {
            std::scoped_lock lock(m_mutex);
            if (m_tasks.empty())
                return true;
            task = std::move(m_tasks.front());
            m_tasks.pop_front();
        }
        // Should the task open a dialog, its event loop would sleep on the events that wait behind
        // this one: it wakes only for those that are posted later.
        QAbstractEventDispatcher::instance()->wakeUp();
        runTask(task);
        return true;
    }

private:
    Receiver()
    {
        // A worker may be the first to post.
        if (auto* application = QCoreApplication::instance())
            moveToThread(application->thread());
    }

    std::mutex m_mutex;
    std::deque<MainQueue::Task> m_tasks;
};

MainQueue::Task unlessGone(const MainQueue::Sender& sender, MainQueue::Task task)
{
    return [sender, task = std::move(task)] {
        if (sender)
            task();
    };
}

}

void MainQueue::post(Task task) { Receiver::shared().post(std::move(task)); }

void MainQueue::post(const Sender& sender, Task task) { post(unlessGone(sender, std::move(task))); }

Disposable MainQueue::postAfter(std::chrono::milliseconds delay, Task task)
{
    auto cancelled = std::make_shared<std::atomic<bool>>(false);
    post([delay, cancelled, task = std::move(task)] {
        QTimer::singleShot(delay, Qt::PreciseTimer, &Receiver::shared(), [cancelled, task] {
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
