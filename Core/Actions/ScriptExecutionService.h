#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <QMap>
#include <QStringList>

/// A script on its way. It may be dropped.
class ScriptRun {
public:
    virtual ~ScriptRun() = default;
    /// Only its last words may still come.
    virtual bool hasEnded() const = 0;
    /// Is the process a part of it, as far as this can be known?
    virtual bool includes(qint64 process) const = 0;
    /// Ends it with everything that it has started, or keeps it from starting. Returns at once.
    virtual void terminate() = 0;
    /// May it run on when this program quits right after `terminate`?
    virtual bool mayOutliveThisProgram() const = 0;
};

/// Starts an executable and reports how it ended. Status -1 with a text means that it never ran.
class ScriptExecutionService {
public:
    using Environment = QMap<QString, QString>;
    using Completion = std::function<void(qint64 status, const std::optional<QString>& output)>;

    virtual ~ScriptExecutionService() = default;

    /// Returns at once; the completion runs exactly once.
    virtual std::shared_ptr<ScriptRun> execute(const QString& launchPath,
        const std::optional<QString>& workingDirectory, const std::optional<QStringList>& arguments,
        const std::optional<Environment>& environment, const QString& privilege,
        Completion completion)
        = 0;

    /// As the user, in the environment that scripts get.
    std::shared_ptr<ScriptRun> execute(const QString& launchPath,
        const std::optional<QString>& workingDirectory, const std::optional<QStringList>& arguments,
        Completion completion);
};

/// Runs a script as a child of the application, or hands it on when it has to run as root. The
/// completion runs on the main thread, for root scripts on a background queue.
class DirectScriptExecutor : public ScriptExecutionService {
public:
    static DirectScriptExecutor& shared();

    using ScriptExecutionService::execute;
    std::shared_ptr<ScriptRun> execute(const QString& launchPath,
        const std::optional<QString>& workingDirectory, const std::optional<QStringList>& arguments,
        const std::optional<Environment>& environment, const QString& privilege,
        Completion completion) override;
};

/// Lets the privileged helper run a script. Environment and privilege aren't read: the helper is
/// root, and the environment is built anew.
class XPCScriptExecutor : public ScriptExecutionService {
public:
    static XPCScriptExecutor& shared();

    using ScriptExecutionService::execute;
    std::shared_ptr<ScriptRun> execute(const QString& launchPath,
        const std::optional<QString>& workingDirectory, const std::optional<QStringList>& arguments,
        const std::optional<Environment>& environment, const QString& privilege,
        Completion completion) override;
};
