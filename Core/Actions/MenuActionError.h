#pragma once

#include "Platform/Base/AppError.h"

#include <optional>

/// Why an action did not run or not succeed, in the words the user reads.
class MenuActionError : public AppError {
public:
    enum Reason {
        UnsupportedActionType,
        MissingParameter,
        OperationFailed,
        ScriptExecutionFailed,
        ApplicationNotFound,
        FolderNotFound,
        UnsupportedInSharedExecutor,
        Cancelled,
        HelperUnavailable,
    };

    explicit MenuActionError(Reason reason, QString detail = {});
    /// A script that ended with another status than 0.
    static MenuActionError scriptExecutionFailed(qint64 exitCode, std::optional<QString> output);

    QString text() const override;

    Reason reason;
    QString detail;
    qint64 exitCode = 0;
    std::optional<QString> output;
};
