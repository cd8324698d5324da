/*
 * Keeps a list of changes in the order of arrival and posts each to the global queue once no
 * earlier entry blocks it. An entry stays in the list while its change runs, so it goes on
 * blocking later ones, and its removal starts the next search. The mutex guards the list, but
 * isn't held during a change.
 */
#include "Core/PluginHost/PluginChangeOrder.h"

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/TaskRunner.h"

#include <algorithm>

namespace {

thread_local bool isInsideChange = false;

}

PluginChangeOrder::~PluginChangeOrder()
{
    std::unique_lock lock(m_mutex);
    m_ended.wait(lock, [this] { return m_entries.empty(); });
}

void PluginChangeOrder::post(const std::optional<QString>& pluginId, std::function<void()> change)
{
    std::scoped_lock lock(m_mutex);
    m_entries.push_back(std::make_shared<Entry>(Entry { pluginId, std::move(change) }));
    startWhatCan();
}

void PluginChangeOrder::runForAll(const std::function<void()>& change)
{
    // Waiting for a turn here would never end: the surrounding change is still in the list and
    // blocks a change to all.
    if (isInsideChange)
        return change();
    const Answer<bool> end;
    post(std::nullopt, [&change, end] {
        runTask(change);
        end.give(true);
    });
    end.wait();
}

bool PluginChangeOrder::isBlocked(Entries::const_iterator entry) const
{
    return std::any_of(m_entries.begin(), entry, [&](const std::shared_ptr<Entry>& earlier) {
        // With A, B, A, all, C in the list, the first A and B start at once. The second A waits
        // for the first, "all" for the three before it, and C for "all".
        return !earlier->pluginId || !(*entry)->pluginId || earlier->pluginId == (*entry)->pluginId;
    });
}

void PluginChangeOrder::startWhatCan()
{
    for (auto entry = m_entries.begin(); entry != m_entries.end(); ++entry) {
        if ((*entry)->isRunning || isBlocked(entry))
            continue;
        (*entry)->isRunning = true;
        GlobalQueue::post([this, running = *entry] {
            isInsideChange = true;
            runTask(running->change);
            isInsideChange = false;
            std::scoped_lock lock(m_mutex);
            m_entries.remove(running);
            startWhatCan();
            // Notified with the lock still held, so the destructor can't finish and take `m_ended`
            // away before this call is done.
            m_ended.notify_all();
        });
    }
}
