#include "Core/Data/DatabaseFailure.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/MainQueue.h"

#include <mutex>
#include <sqlite3.h>

namespace {

struct SharedHandler {
    std::mutex mutex;
    DatabaseFailure::Handler call;

    static SharedHandler& shared()
    {
        static auto* handler = new SharedHandler;
        return *handler;
    }
};

bool isOfFullDisk(const std::exception& error)
{
    if (const auto* failure = dynamic_cast<const FileError*>(&error))
        return failure->code() == FileError::WriteOutOfSpace;
    const auto* failure = dynamic_cast<const AppError*>(&error);
    return failure && failure->domain() == "SQLite" && failure->code() == SQLITE_FULL;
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
    if (shared.call)
        MainQueue::post([call = shared.call, reason = errorText(error),
                            isDiskFull = isOfFullDisk(error)] { call(reason, isDiskFull); });
}
