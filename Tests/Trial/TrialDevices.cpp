/*
 * Runs a command while the device services exist, with this program's own input and output, and
 * ends with the command's exit code.
 */
#include "Tests/Support/DeviceServices.h"

#include <cstdio>
#include <QCoreApplication>
#include <QProcess>

/// Runs a command on a machine with battery service, Bluetooth and loudspeakers:
/// `trial-devices bash`
int main(int argumentCount, char** arguments)
{
    QCoreApplication application(argumentCount, arguments);
    auto words = application.arguments().sliced(1);
    if (words.isEmpty()) {
        fputs("trial-devices COMMAND [ARGUMENT…]\n", stderr);
        return 2;
    }
    // Isn't used by name, but has to outlive the command.
    const DeviceServices services;
    QProcess command;
    command.setProcessChannelMode(QProcess::ForwardedChannels);
    command.setInputChannelMode(QProcess::ForwardedInputChannel);
    command.setProgram(words.takeFirst());
    command.setArguments(words);
    command.start();
    // Without this, QProcess would stop waiting after 30 seconds.
    constexpr int withoutLimit = -1;
    command.waitForFinished(withoutLimit);
    return command.exitCode();
}
