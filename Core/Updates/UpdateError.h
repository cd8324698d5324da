#pragma once

#include "Platform/Base/AppError.h"

/// Why an update failed, in the words the user reads.
class UpdateError : public AppError {
public:
    enum Reason {
        NotConfigured,
        InvalidFeed,
        NotVerified,
        NoPermission,
        ServerFailed,
        InstallationFailed,
        NoRoom
    };

    explicit UpdateError(Reason reason, QString detail = {});
    QString text() const override;

    Reason reason;
    QString detail;
};
