#include "Platform/Base/Processes/TerminationSignals.h"

#include <csignal>
#include <fcntl.h>
#include <QSocketNotifier>
#include <unistd.h>

namespace {

int pipeEnds[2] = { -1, -1 };

// A blocked signal with signalfd would do too, but scripts would inherit the block and couldn't be
// ended.
void passOn(int)
{
    const auto error = errno;
    [[maybe_unused]] const auto written = write(pipeEnds[1], "", 1);
    errno = error;
}

}

void followTerminationSignals(std::function<void()> handler)
{
    if (pipe2(pipeEnds, O_CLOEXEC | O_NONBLOCK) < 0)
        return;
    static auto* notifier = new QSocketNotifier(pipeEnds[0], QSocketNotifier::Read);
    QObject::connect(
        notifier, &QSocketNotifier::activated, notifier, [handler = std::move(handler)] {
            char byte;
            while (read(pipeEnds[0], &byte, 1) > 0) { }
            handler();
        });

    struct sigaction action = {};
    action.sa_handler = passOn;
    action.sa_flags = SA_RESTART;
    for (const auto number : { SIGTERM, SIGINT, SIGHUP })
        sigaction(number, &action, nullptr);
}
