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
        /// A new backup would replace one that this computer doesn't know.
        OthersBackup,
        /// It would replace one that nobody can judge yet.
        Arriving,
        /// The sync program hasn't brought all of the backup yet.
        Incomplete,
        /// The chosen one isn't there any more.
        Replaced
    };

    explicit CloudStorageError(Reason reason, QString message = {});
    QString text() const override;

    Reason reason;
    /// What went wrong, whose backup it is or what is missing.
    QString message;
};
