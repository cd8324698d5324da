#pragma once

#include "Platform/Base/AppError.h"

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
        /// Standard input is the null device unless it is inherited.
        bool inheritsInput = false;
        enum class Leads { Group, Session } leads = Leads::Group;
    };
    struct Result {
        /// The exit status, or the number of the signal that ended the child.
        int exitCode = -1;
        /// Complete, or a little more than 128 MiB, after which the child can't write any more.
        QByteArray output;
        QByteArray errors;
    };
    /// Runs on a background thread, once, when the child has ended and its output is complete.
    using Completion = std::function<void(const Result&)>;

    /// Throws when the program can't be started; the completion then never runs.
    static std::shared_ptr<ChildProcess> start(const Options& options, Completion completion);

    qint64 processId() const;
    bool isRunning() const;
    /// Sends SIGTERM, unless the child has ended.
    void terminate();
    /// The same to all that the child has started, also when only that still holds the outputs.
    void terminateGroup();

private:
    struct State;
    explicit ChildProcess(std::shared_ptr<State> state);
    std::shared_ptr<State> m_state;
};
