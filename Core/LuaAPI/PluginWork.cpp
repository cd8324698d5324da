#include "Core/LuaAPI/PluginWork.h"

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <algorithm>
#include <mutex>
#include <set>

namespace {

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

PluginWork::PluginWork(std::shared_ptr<const AwaitedDialogs> dialogs)
    : m_dialogs(std::move(dialogs))
{
    std::scoped_lock lock(works().mutex);
    works().all.insert(this);
}

PluginWork::~PluginWork()
{
    std::scoped_lock lock(works().mutex);
    works().all.erase(this);
}

bool PluginWork::goesOn() const
{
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
