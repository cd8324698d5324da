// Prints how long the application needs to show its window, and its memory three seconds later.
// Other programs given as arguments are measured in the same run, for comparison:
//
//     Scripts/desktop.sh build/release/tests/StartBenchmark keepassxc

#include "Tests/Support/DesktopUser.h"
#include "Tests/Support/Processes.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryDir>
#include <QTextStream>
#include <QThread>

namespace {

// xdotool prints the ids of matching windows, so no output means none yet. --all demands every
// condition at once instead of any of them, and the pattern "." leaves out windows with an empty
// name.
bool hasVisibleWindow(qint64 processId)
{
    const QStringList search { "search", "--all", "--onlyvisible", "--pid",
        QString::number(processId), "--name", "." };
    return !DesktopUser::xdotool(search).isEmpty();
}

struct Measurement {
    double seconds;
    double megabytes;
};

// Returns nothing if the program can't be started, ends before it shows a window, or shows none
// within 20 seconds.
std::optional<Measurement> measure(const QString& program)
{
    // Each start is the first one of a new user.
    const QTemporaryDir home;
    auto environment = QProcessEnvironment::systemEnvironment();
    // The XDG variables are set as well, because they take precedence over HOME if the session
    // defines them.
    environment.insert("HOME", home.path());
    environment.insert("XDG_CONFIG_HOME", home.filePath("config"));
    environment.insert("XDG_DATA_HOME", home.filePath("data"));
    environment.insert("TEVOLTA_CONTAINER", home.filePath("container"));
    QProcess process;
    process.setProcessEnvironment(environment);
    process.setStandardErrorFile(QProcess::nullDevice());

    QElapsedTimer timer;
    timer.start();
    process.start(program);
    if (!process.waitForStarted())
        return std::nullopt;
    while (!hasVisibleWindow(process.processId())) {
        // waitForFinished(2) is also the pause between two looks for the window: it waits up to 2
        // ms and returns true if the program has ended. A program that is still running on return
        // is killed by QProcess's destructor.
        if (timer.hasExpired(20'000) || process.waitForFinished(2))
            return std::nullopt;
    }
    // Taken before the sleep, so the three seconds in which the memory settles don't count.
    const auto seconds = timer.elapsed() / 1000.0;
    QThread::sleep(3);
    // Pss divides shared pages among the processes that use them, so common libraries don't count
    // in full. 51,200 kB give 50 MB.
    const Measurement measurement { seconds, kilobytesOf(process.processId(), "Pss") / 1024.0 };
    process.terminate();
    // The program must be gone before the temporary home is deleted at the end of this function.
    process.waitForFinished();
    return measurement;
}

}

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    QTextStream out(stdout);
    const auto ours
        = application.applicationDirPath() + "/../Tevolta Pro.app/Contents/Linux/Tevolta_Pro";
    // The own program comes first. mid(1) drops this benchmark's name from the arguments.
    for (const auto& program : QStringList { ours } + application.arguments().mid(1)) {
        // The first start fills the disk's cache.
        measure(program);
        for (int round = 0; round < 3; ++round) {
            const auto measurement = measure(program);
            if (!measurement) {
                out << program << " showed no window\n";
                return 1;
            }
            out << program.section('/', -1) << ": window after "
                << QString::number(measurement->seconds, 'f', 2) << " s, "
                << QString::number(measurement->megabytes, 'f', 0) << " MB\n";
            // Each round takes over three seconds, so its line is shown at once.
            out.flush();
        }
    }
    return 0;
}
