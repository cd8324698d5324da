#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <QObject>

/// Work for one thread that runs an event loop. Tasks start in posting order, also while another
/// loop runs inside the thread's own.
class EventLoopQueue : public QObject {
public:
    using Task = std::function<void()>;

    explicit EventLoopQueue(QThread* thread) { moveToThread(thread); }

    void post(Task task);

protected:
    bool event(QEvent* event) override;

private:
    // The tasks are kept here and not in Qt's events, so that the hand-over happens under a lock of
    // our own.
    std::mutex m_mutex;
    std::deque<Task> m_tasks;
};
