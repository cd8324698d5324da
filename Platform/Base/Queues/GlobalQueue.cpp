#include "Platform/Base/Queues/GlobalQueue.h"

#include "Platform/Base/Queues/TaskRunner.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace {

constexpr auto idleLimit = std::chrono::seconds(10);

/// Threads on demand; an idle one leaves after a while.
class Workers {
public:
    static Workers& shared()
    {
        // Never destroyed: detached threads use it until the process is gone.
        static auto* workers = new Workers;
        return *workers;
    }

    void post(std::function<void()> task)
    {
        std::unique_lock lock(m_mutex);
        m_tasks.push_back(std::move(task));
        if (m_idle >= m_tasks.size()) {
            m_wakeUp.notify_one();
            return;
        }
        lock.unlock();
        std::thread([this] { work(); }).detach();
    }

private:
    void work()
    {
        std::unique_lock lock(m_mutex);
        while (true) {
            while (!m_tasks.empty()) {
                auto task = std::move(m_tasks.front());
                m_tasks.pop_front();
                lock.unlock();
                runTask(task);
                task = nullptr;
                lock.lock();
            }
            ++m_idle;
            const bool woken
                = m_wakeUp.wait_for(lock, idleLimit, [this] { return !m_tasks.empty(); });
            --m_idle;
            if (!woken)
                return;
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_wakeUp;
    std::deque<std::function<void()>> m_tasks;
    size_t m_idle = 0;
};

}

void GlobalQueue::post(std::function<void()> task) { Workers::shared().post(std::move(task)); }
