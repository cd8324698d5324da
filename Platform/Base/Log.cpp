/*
 * Passes each log message to all registered sinks, on the thread that logs. The list of sinks is
 * shared and guarded by a mutex.
 */
#include "Platform/Base/Log.h"

#include "Platform/Base/Queues/Disposable.h"

#include <mutex>
#include <QDateTime>

namespace {

struct Sinks {
    std::mutex mutex;
    std::vector<std::shared_ptr<Log::Sink>> list;

    static Sinks& shared()
    {
        // Never destroyed: threads log until the process is gone.
        static auto* sinks = new Sinks;
        return *sinks;
    }
};

}

Disposable Log::addSink(Sink sink)
{
    auto& sinks = Sinks::shared();
    // The shared pointer gives the sink an identity by which it can be found and removed.
    auto entry = std::make_shared<Sink>(std::move(sink));
    std::scoped_lock lock(sinks.mutex);
    sinks.list.push_back(entry);
    return Disposable([entry] {
        auto& sinks = Sinks::shared();
        std::scoped_lock lock(sinks.mutex);
        std::erase(sinks.list, entry);
    });
}

void Log::deliver(Level level, const QString& text)
{
    const Message message { level, QDateTime::currentDateTime(), text };
    std::vector<std::shared_ptr<Sink>> sinks;
    {
        std::scoped_lock lock(Sinks::shared().mutex);
        // Copied so that sinks run without the lock and may log or remove themselves. A sink
        // removed meanwhile can still get this message; the copy keeps it alive.
        sinks = Sinks::shared().list;
    }
    for (const auto& sink : sinks)
        (*sink)(message);
}
