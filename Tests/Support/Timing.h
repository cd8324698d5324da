#pragma once

#include <algorithm>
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

/// Does the work again and again, and prints the median and the slowest time. What `prepare` does
/// before each round isn't measured.
template <class Work>
void measureRounds(
    const char* title, int rounds, Work work, const std::function<void()>& prepare = [] {})
{
    QList<double> times;
    for (int round = 0; round < rounds; ++round) {
        prepare();
        QElapsedTimer timer;
        timer.start();
        work(round);
        times.append(double(timer.nsecsElapsed()) / 1e6);
    }
    std::ranges::sort(times);
    printf("%-30s median %7.2f ms   slowest %7.2f ms\n", title, times[rounds / 2], times.last());
}

/// Runs one of the system's programs, to be compared with. What it prints is dropped.
inline void runTool(const QString& program, const QStringList& arguments)
{
    QProcess tool;
    tool.setStandardOutputFile(QProcess::nullDevice());
    tool.start(program, arguments);
    tool.waitForFinished(-1);
}
