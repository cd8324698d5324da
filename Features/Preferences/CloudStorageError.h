#pragma once

#include "Platform/Base/AppError.h"

/// Why a backup or its restore failed, in the words the user reads.
class CloudStorageError : public AppError {
public:
    enum Reason { BackupFailed, RestoreFailed, Unavailable, ContainerNotFound };

    explicit CloudStorageError(Reason reason, QString message = {});
    QString text() const override;

    Reason reason;
    /// What went wrong, with a failed backup or restore.
    QString message;
};
