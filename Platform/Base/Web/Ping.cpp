/*
 * Measures how a host answers by running the system's ping program and reading its report.
 * measure() starts the program, waits for its end or stops it when it overruns, and hands both
 * output streams to read(). Whatever read() can't find keeps its default, so output without a
 * report counts as a loss of 100 percent.
 */
#include "Platform/Base/Web/Ping.h"

#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/SystemError.h"
#include "Platform/Base/Web/HostNames.h"

#include <QRegularExpression>
#include <QStandardPaths>

namespace {

QString findProgram()
{
    // Some systems keep it where ordinary users' paths don't lead.
    auto program = QStandardPaths::findExecutable("ping");
    if (program.isEmpty())
        program
            = QStandardPaths::findExecutable("ping", { "/usr/bin", "/bin", "/usr/sbin", "/sbin" });
    if (program.isEmpty())
        throw SystemError(ENOENT);
    return program;
}

}

Ping Ping::measure(const QString& host, int count, std::chrono::seconds timeLimit)
{
    auto environment = ProcessEnvironment::all();
    // read() looks for English words and points in numbers.
    environment["LC_ALL"] = "C";
    const Answer<ChildProcess::Result> answer;
    // "-w" limits the whole run in seconds, and after "--" a host that begins with a dash isn't
    // taken for an option.
    const auto child = ChildProcess::start(
        {
            .program = findProgram(),
            .arguments = { "-n", "-c", QString::number(count), "-w",
                QString::number(timeLimit.count()), "--", HostNames::asServersKnowIt(host) },
            .environment = environment,
        },
        [answer](const ChildProcess::Result& result) { answer.give(result); });
    constexpr auto patience = std::chrono::seconds(3);
    // With a limit of 10 seconds this waits up to 13, and up to 3 more once the program was told
    // to stop.
    auto result = answer.wait(timeLimit + patience);
    if (!result) {
        child->terminateTree();
        result = answer.wait(patience).value_or(ChildProcess::Result());
    }
    return read(QString::fromUtf8(result->output + '\n' + result->errors));
}

Ping Ping::read(const QString& output)
{
    static const QRegularExpression lossText(R"(([0-9]+(?:\.[0-9]+)?)% packet loss)");
    Ping ping;
    for (const auto& line : output.split('\n')) {
        if (const auto match = lossText.match(line); match.hasMatch())
            ping.loss = match.captured(1).toDouble();
        const bool hasTimes = line.contains("min/avg/max") || line.contains("round-trip");
        if (!hasTimes || !line.contains('='))
            continue;
        // "rtt min/avg/max/mdev = 0.042/0.050/0.061/0.007 ms" leaves four numbers, of which the
        // first three are used.
        const auto times = line.section('=', 1).trimmed().remove(" ms").split('/');
        if (times.size() < 3)
            continue;
        ping.shortest = times[0].toDouble();
        ping.average = times[1].toDouble();
        ping.longest = times[2].toDouble();
    }
    return ping;
}
