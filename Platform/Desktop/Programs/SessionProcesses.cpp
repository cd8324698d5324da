/*
 * Notes how processes were started, and starts those again that don't return by themselves within
 * a second. The constructor has to run while they still live, as it reads command line and
 * environment from them.
 */
#include "Platform/Desktop/Programs/SessionProcesses.h"

#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Queues/WaitUntil.h"

#include <algorithm>
#include <chrono>
#include <QStandardPaths>

using namespace std::chrono_literals;

// Notes all processes of the user, so that one which ran before with the same command doesn't pass
// for one that came back.
SessionProcesses::SessionProcesses(const QList<qint64>& processes)
    : m_before(ProcessFacts::ofThisUser())
{
    for (const auto process : processes)
        m_starts.append({ ProcessFacts::commandLine(process), ProcessFacts::environment(process) });
}

void SessionProcesses::bringBack() const
{
    // Where another copy came first, MATE's session starts its own again and again.
    auto missing = m_starts;
    // What one round finds stays removed in the next, so that missing ends up as the list of those
    // to start here.
    const auto areBack = [&] {
        for (const auto process : ProcessFacts::ofThisUser()) {
            if (m_before.contains(process) || ProcessFacts::isInOtherSession(process))
                continue;
            const auto found
                = std::ranges::find(missing, ProcessFacts::commandLine(process), &Start::command);
            if (found != missing.end())
                missing.erase(found);
        }
        return missing.isEmpty();
    };
    if (waitUntil(1s, areBack, 50ms))
        return;
    for (auto& [command, environment] : missing) {
        // Leaves only the arguments in command, as used below: of "caja" and "-n", "-n" remains.
        const auto program = QStandardPaths::findExecutable(command.takeFirst());
        // Caught for each one, so that a failure doesn't keep the rest from starting.
        try {
            ChildProcess::start({ .program = program,
                                    .arguments = command,
                                    .workingDirectory = standardFolder(StandardFolder::Home),
                                    .environment = environment,
                                    .capturesOutput = false,
                                    .leads = ChildProcess::Options::Leads::Session },
                {});
        } catch (const std::exception& error) {
            Log::warning("[SessionProcesses] Can't start ", program, ": ", error);
        }
    }
}
