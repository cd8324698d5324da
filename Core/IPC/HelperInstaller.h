#pragma once

#include "Platform/Base/AppError.h"

class QWidget;

/// Brings the privileged helper onto the machine, with the administrator's consent.
class HelperInstaller {
public:
    /// Why there is no helper, in the words the user reads.
    class InstallError : public AppError {
    public:
        enum Reason { Failed, Cancelled };

        explicit InstallError(Reason reason, QString message = {});
        QString text() const override;

        Reason reason;
        /// What went wrong, without the sentence around it.
        QString message;
    };

    /// Installs when the helper is missing, older than the bundle's or there for others only. Shows
    /// a failure, then throws it; a refused authorization is only thrown.
    static void ensureInstalled();
    /// Installs whatever is there. Waits for the administrator's answer, so never on the main
    /// thread; shows nothing itself and throws an InstallError.
    static void install();
    static void presentInstallFailure(const QString& message, QWidget* owner = nullptr);
};
