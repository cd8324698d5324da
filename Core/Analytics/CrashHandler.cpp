#include "Core/Analytics/CrashHandler.h"

#include "Platform/Base/Files/PathBytes.h"

#include <csignal>
#include <cstring>
#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

namespace {

constexpr int mostAddresses = 128;
constexpr size_t stackSize = 64 * 1024;

int crashFile = -1;
char release[128];

void write(const char* text)
{
    [[maybe_unused]] const auto count = ::write(crashFile, text, std::strlen(text));
}

/// Only calls that are allowed in a signal handler.
void writeReport(int signal)
{
    char number[] = "signal 00\n";
    number[7] = char('0' + signal / 10);
    number[8] = char('0' + signal % 10);
    write(number);
    write(release);
    write("\n");
    void* addresses[mostAddresses];
    backtrace_symbols_fd(addresses, backtrace(addresses, mostAddresses), crashFile);
    // The handler was installed for one time: the fault now takes its ordinary course.
    raise(signal);
}

}

void installCrashHandler([[maybe_unused]] const QString& file, [[maybe_unused]] const QString& name)
{
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    crashFile = open(pathBytes(file).constData(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    std::strncpy(release, name.toUtf8().constData(), sizeof release - 1);

    // Its first call loads a library, which a crashed process can't.
    void* address = nullptr;
    backtrace(&address, 1);

    // The crashed stack may be full.
    static char stack[stackSize];
    stack_t alternate {};
    alternate.ss_sp = stack;
    alternate.ss_size = sizeof stack;
    sigaltstack(&alternate, nullptr);

    struct sigaction action { };
    action.sa_handler = writeReport;
    action.sa_flags = SA_ONSTACK | SA_RESETHAND;
    for (const int signal : { SIGSEGV, SIGABRT, SIGBUS, SIGFPE, SIGILL })
        sigaction(signal, &action, nullptr);
#endif
}
