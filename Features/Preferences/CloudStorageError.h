#pragma once

#include "Platform/Base/AppError.h"

/// Why a backup or its restore failed, in the words the user reads.
class CloudStorageError : public AppError {
public:
    enum Reason {
        BackupFailed,
        RestoreFailed,
        Unavailable,
        ContainerNotFound,
        ReadOnly,
        NotAnswering,
        /// The sync program hasn't brought all of the backup yet.
        Incomplete,
        /// The chosen one isn't there any more.
        Replaced
    };

    explicit CloudStorageError(Reason reason, QString message = {});
    QString text() const override;

    Reason reason;
    /// What went wrong or is missing.
    QString message;
};
