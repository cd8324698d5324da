#include "TevoltaHelper/Service/LongWork.h"

#include <mutex>
#include <unordered_set>

namespace {

struct Running {
    std::mutex mutex;
    std::unordered_set<LongWork*> works;
};

Running& running()
{
    // Never destroyed: some may still run while the process exits.
    static auto* running = new Running;
    return *running;
}

}

LongWork::LongWork(const QString& path)
    : m_path(path)
{
    std::scoped_lock lock(running().mutex);
    running().works.insert(this);
}

LongWork::~LongWork()
{
    std::scoped_lock lock(running().mutex);
    running().works.erase(this);
}

void LongWork::callOff(const QString& path)
{
    std::scoped_lock lock(running().mutex);
    for (auto* work : running().works) {
        if (work->m_path == path)
            work->m_isCalledOff = true;
    }
}
