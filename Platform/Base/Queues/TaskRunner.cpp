/*
 * Catches what a task throws, since an exception leaving a thread's function ends the process.
 */
#include "Platform/Base/Queues/TaskRunner.h"

#include "Platform/Base/Log.h"

void runTask(const std::function<void()>& task)
{
    try {
        task();
    } catch (...) {
        Log::error("[Queue] A task failed: ", std::current_exception());
    }
}
