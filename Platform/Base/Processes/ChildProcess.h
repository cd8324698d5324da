#pragma once

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/FileDescriptor.h"

#include <functional>
#include <memory>
#include <optional>
#include <QMap>
#include <QStringList>

/// One child process. The object may be dropped while the child runs on.
class ChildProcess {
public:
    struct Options {
        QString program;
        QStringList arguments {};
        /// Absent: the caller's.
        std::optional<QString> workingDirectory {};
        /// Absent: the caller's; present: nothing else.
        std::optional<QMap<QString, QString>> environment {};
        bool capturesOutput = true;
        /// Becomes the standard input, and is closed here. Absent: the null device.
        FileDescriptor input {};
        enum class Leads { Group, Session } leads = Leads::Group;
        /// With Process, what the child has left in the background may run on, and the child itself
        /// when this program ends: writing never disturbs them.
        enum class EndsWith { Outputs, Process } endsWith = EndsWith::Outputs;
    };
    struct Result {
        /// The exit status, or the number of the signal that ended the child.
        int exitCode = -1;
        QByteArray output {};
        QByteArray errors {};
        /// It was more than the limit, and the rest of it is lost.
        bool isOutputCut = false;
    };
    static constexpr qint64 largestOutput = 128 * 1024 * 1024;
    /// What the user reads of an output that was cut.
    static QString cutOutputText();
    /// Runs on a background thread, once, when the child has ended and its output is complete; what
    /// comes half a second after the end of a run that ends with the process is lost.
    using Completion = std::function<void(const Result&)>;

    /// Throws when the program can't be started; the completion then never runs.
    static std::shared_ptr<ChildProcess> start(Options options, Completion completion);

    qint64 processId() const;
    bool isRunning() const;
    /// Is it this one, or has this one started it, also through others? While it runs itself.
    bool includes(qint64 process) const;
    /// Sends SIGTERM, unless the child has ended.
    void terminate();
    /// Ends the child and all that descends from it, unless the child has ended, and kills what
    /// still runs after some seconds. Returns at once; the completion waits for it.
    void terminateTree();

private:
    struct State;
    explicit ChildProcess(std::shared_ptr<State> state);
    std::shared_ptr<State> m_state;
};
