#pragma once

#include <chrono>
#include <QString>

/// How well a computer answers.
struct Ping {
    /// In percent.
    double loss = 100;
    /// In milliseconds.
    double shortest = 0;
    double average = 0;
    double longest = 0;

    /// Blocks until all have come back or the time is over. A host that doesn't answer, or doesn't
    /// exist, is a loss. Throws when the system can't measure at all.
    static Ping measure(const QString& host, int count, std::chrono::seconds timeLimit);
    /// Reads what the system's program has written.
    static Ping read(const QString& output);
};
