#pragma once

#include <cstdio>
#include <QElapsedTimer>
#include <QProcess>

/// Does the work and prints how long it took.
template <class Work> void measure(const char* title, Work work)
{
    QElapsedTimer timer;
    timer.start();
    work();
    printf("%-24s %6.2f s\n", title, timer.elapsed() / 1000.0);
    fflush(stdout);
}

/// Runs one of the system's programs, to be compared with. What it prints is dropped.
inline void runTool(const QString& program, const QStringList& arguments)
{
    QProcess tool;
    tool.setStandardOutputFile(QProcess::nullDevice());
    tool.start(program, arguments);
    tool.waitForFinished(-1);
}
