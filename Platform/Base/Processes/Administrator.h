#pragma once

#include "Platform/Base/Service.h"

#include <QStringList>

/// Runs programs as root, with the administrator's consent.
class Administrator : public Service<Administrator> {
public:
    struct Answer {
        enum Kind {
            /// The program ran and ended with `exitCode`.
            Ran,
            /// The user closed the question.
            Dismissed,
            /// The authorization failed.
            Refused,
            /// Ordinary users could change the program, so it isn't started.
            UnsafeProgram,
            /// This system can't ask for an administrator.
            CannotAsk,
            /// No program of this desktop shows the question.
            NobodyAsks,
        };

        Kind kind;
        int exitCode = 0;
        /// What the program wrote to its standard error.
        QString errors = {};
    };

    /// Waits for the administrator's answer and for the program's end.
    virtual Answer run(const QString& program, const QStringList& arguments = {}) = 0;
    static Administrator& real();
};
