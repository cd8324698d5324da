#pragma once

#include "Platform/Base/Processes/ChildProcess.h"

#include <array>
#include <unistd.h>

/// The pipes that a child writes its two outputs to, and what has come through them.
class ChildOutput {
public:
    /// Without capturing there are no pipes and nothing to read.
    explicit ChildOutput(bool isCaptured);
    ~ChildOutput();
    ChildOutput(const ChildOutput&) = delete;
    ChildOutput& operator=(const ChildOutput&) = delete;

    int writingEnd(int standardOutput) const
    {
        return m_pipes[index(standardOutput)].writing.number();
    }
    void closeWritingEnds();

    /// From now on reading ends shortly after this process, too. Whoever can write then goes on
    /// undisturbed, as at the end of this program.
    void readUntilEndOf(FileDescriptor process);

    /// Returns when nobody can write any more.
    ChildProcess::Result read();

    /// Lets the children write on after the end of this program, which is near.
    static void handOnAll();
    /// Lets a process write on whose reader was another program that has been killed.
    static void takeOver(qint64 process);

private:
    struct Pipe {
        FileDescriptor reading;
        FileDescriptor writing;
        QByteArray contents;
    };
    static size_t index(int standardOutput) { return size_t(standardOutput - 1); }
    /// With the lock held.
    void handOn() const;

    std::array<Pipe, 2> m_pipes;
    FileDescriptor m_process;
};
