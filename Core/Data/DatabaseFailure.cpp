/*
 * Keeps one handler for the whole process and passes it the failures that are reported, by way of
 * the main queue. Setting and reporting share a mutex; a report made while no handler is set is
 * dropped.
 */
#include "Core/Data/DatabaseFailure.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Queues/MainQueue.h"

#include <mutex>
#include <sqlite3.h>

namespace {

struct SharedHandler {
    std::mutex mutex;
    DatabaseFailure::Handler call;

    static SharedHandler& shared()
    {
        // Never deleted, so a report during the program's end still finds its mutex.
        static auto* handler = new SharedHandler;
        return *handler;
    }
};

/// False where the file may be sound, and only can't be used now.
bool isOfDamagedFile(const std::exception& error)
{
    const auto* failure = dynamic_cast<const AppError*>(&error);
    if (!failure || failure->domain() != "SQLite")
        return false;
    constexpr int plainCode = 0xff;
    switch (failure->code() & plainCode) {
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
    // Its tables aren't what the program makes of them.
    case SQLITE_ERROR:
    case SQLITE_CONSTRAINT:
    case SQLITE_MISMATCH: return true;
    default: return false;
    }
}

}

void DatabaseFailure::setHandler(Handler handler)
{
    auto& shared = SharedHandler::shared();
    std::scoped_lock lock(shared.mutex);
    shared.call = std::move(handler);
}

void DatabaseFailure::report(const std::exception& error)
{
    auto& shared = SharedHandler::shared();
    std::scoped_lock lock(shared.mutex);
    // The text and the verdict are worked out now and copied with the handler, as the exception
    // may be gone when the call runs.
    if (shared.call)
        MainQueue::post([call = shared.call, reason = errorText(error),
                            isDamaged = isOfDamagedFile(error)] { call(reason, isDamaged); });
}
