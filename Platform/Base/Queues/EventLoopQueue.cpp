#include "Platform/Base/Queues/EventLoopQueue.h"

#include "Platform/Base/Queues/TaskRunner.h"

#include <QAbstractEventDispatcher>
#include <QCoreApplication>
#include <QEvent>

void EventLoopQueue::post(Task task)
{
    {
        std::scoped_lock lock(m_mutex);
        m_tasks.push_back(std::move(task));
    }
    QCoreApplication::postEvent(this, new QEvent(QEvent::User));
}

/// Runs one waiting task for each wake-up event.
bool EventLoopQueue::event(QEvent* event)
{
    if (event->type() != QEvent::User)
        return QObject::event(event);
    Task task;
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
