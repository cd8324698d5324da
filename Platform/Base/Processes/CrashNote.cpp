#include "Platform/Base/Processes/CrashNote.h"

#include "Platform/Base/Files/PathBytes.h"

#include <csignal>
#include <cstring>
#include <ctime>
#include <climits>
#include <fcntl.h>
#include <unistd.h>

namespace {

char notePath[PATH_MAX];
thread_local char threadName[256];
thread_local time_t lastMoment = 0;

constexpr int crashes[] { SIGSEGV, SIGABRT, SIGBUS, SIGFPE, SIGILL };
struct sigaction earlierActions[NSIG];

/// Only calls that are allowed in a signal handler.
void write(int signal)
{
    if (time(nullptr) < lastMoment) {
        const int file = open(notePath, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
        [[maybe_unused]] const auto count = ::write(file, threadName, std::strlen(threadName));
    }
    // Whoever else reports crashes, and the system, have their turn when this returns.
    sigaction(signal, &earlierActions[signal], nullptr);
    raise(signal);
}

}

void CrashNote::keepIn(const QString& file)
{
    std::strncpy(notePath, pathBytes(file).constData(), sizeof notePath - 1);
    struct sigaction action { };
    action.sa_handler = write;
    action.sa_flags = SA_ONSTACK;
    for (const int signal : crashes)
        sigaction(signal, &action, &earlierActions[signal]);
}

void CrashNote::nameThread(const QString& name, std::chrono::seconds time)
{
    std::strncpy(threadName, name.toUtf8().constData(), sizeof threadName - 1);
    lastMoment = std::time(nullptr) + time.count();
}
