#pragma once

#include "Core/Actions/ScriptExecutionService.h"

/// The script of a menu item.
struct ScriptInfo {
    /// The interpreter: a known word, a command name or a path. Without one, or with "bash", the
    /// script's first line may name another after `#!`.
    std::optional<QString> type;
    QString content;
    /// As ScriptEnvironment stores it.
    std::optional<QString> environment;
};

/// Turns a script text into files that a shell can run, and clears them away afterwards.
class ScriptExecutor {
public:
    /// Starts what it is given; the Boolean says that the output is wanted.
    using ExecuteBlock = std::function<std::shared_ptr<ScriptRun>(const QString& launchPath,
        const std::optional<QString>& workingDirectory, const QStringList& arguments,
        bool echoOutput, ScriptExecutionService::Completion completion)>;

    /// The selected paths become the script's arguments. When nothing can be started, there is no
    /// run, and the completion has been called with the reason.
    static std::shared_ptr<ScriptRun> runCustomScript(const ScriptInfo& info,
        const std::optional<QString>& targetedURL, const QStringList& selectedItemURLs,
        const ExecuteBlock& executeBlock, ScriptExecutionService::Completion completion);
    /// Scripts run on when the program ends. After a kill they would wait for ever once nobody has
    /// read much of their output. For the next start, which also finds what they have put beside
    /// themselves, when they have ended.
    static void letOrphansFinish();
    /// What is going to run the script, in a word.
    static QString interpreterName(const ScriptInfo& info);
};
