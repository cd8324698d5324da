/*
 * Each work enters itself in one process-wide set when it is constructed and leaves it when it is
 * destroyed, and the static questions are answered from that set. Whether an entry still counts is
 * worked out anew at each question, from its start, its dialogs and the time limit. A work that
 * was given a plugin also looks once a second and holds a logout warning while work with the same
 * dialogs goes on. A task or timer gets a work of its own if the same set, or the API, shows that
 * the user asked for it.
 */
#include "Core/LuaAPI/PluginWork.h"

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/Plugins/Plugin.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Base/Session/LogoutWarning.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <algorithm>
#include <mutex>
#include <set>

namespace {

// Plain pointers are enough, since the destructor takes its entry out under the same mutex before
// the object is gone.
struct Works {
    std::mutex mutex;
    std::set<const PluginWork*> all;
};

Works& works()
{
    // Never destroyed: plugins may still work while the process exits.
    static auto* works = new Works;
    return *works;
}

}

PluginWork::PluginWork(std::shared_ptr<const AwaitedDialogs> dialogs, const Plugin* plugin)
    : m_dialogs(std::move(dialogs))
    , m_isFunction(plugin)
{
    {
        std::scoped_lock lock(works().mutex);
        works().all.insert(this);
    }
    if (plugin)
        warnBeforeLogouts(*plugin);
}

void PluginWork::warnBeforeLogouts(const Plugin& plugin)
{
    // Never destroyed, as the works.
    static auto* queue = new SerialQueue("net.brenlow.Tevolta.pluginWork");
    // Only for work that takes more than a moment, and not while just an answer is missing.
    const auto look = [dialogs = m_dialogs, plugin, warning = std::shared_ptr<void>()]() mutable {
        // The lambda keeps the warning between looks, so one warning stays up as long as work goes
        // on, and dropping the pointer gives it back.
        if (!exists(*dialogs))
            warning.reset();
        else if (!warning)
            warning = warnBeforeLogout(plugin.localizedName());
    };
    queue->repeat(std::chrono::seconds(1), look).disposedBy(m_looks);
}

PluginWork::~PluginWork()
{
    std::scoped_lock lock(works().mutex);
    works().all.erase(this);
}

std::shared_ptr<const PluginWork> PluginWork::leftToLater(const LuaPluginAPI& api)
{
    const auto& dialogs = api.dialogs();
    std::unique_lock lock(works().mutex);
    // Works made below have no plugin and don't count here, so a chain of timers can't prolong
    // itself through this test.
    const bool isAskedFor = std::ranges::any_of(works().all,
        [&](const PluginWork* work) { return work->m_isFunction && work->m_dialogs == dialogs; });
    // The constructor of the new work locks the same mutex, which isn't recursive, so holding it
    // any longer would block this thread for good.
    lock.unlock();
    return isAskedFor || api.wasAnswered() ? std::make_shared<PluginWork>(dialogs) : nullptr;
}

bool PluginWork::goesOn() const
{
    // Time spent in dialogs is free: a work begun at second 0 whose last dialog closed at second
    // 50 has the whole limit from second 50 on.
    const auto start = std::max(m_start, m_dialogs->lastEnd());
    return !m_dialogs->areOpen()
        && std::chrono::steady_clock::now() - start < OperationTimeout::pluginExecution;
}

bool PluginWork::exists()
{
    std::scoped_lock lock(works().mutex);
    return std::ranges::any_of(works().all, &PluginWork::goesOn);
}

bool PluginWork::exists(const AwaitedDialogs& dialogs)
{
    std::scoped_lock lock(works().mutex);
    return std::ranges::any_of(works().all, [&](const PluginWork* work) {
        return work->m_dialogs.get() == &dialogs && work->goesOn();
    });
}
