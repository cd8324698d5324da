#pragma once

#include <QString>

/// Whose backup it is.
struct BackupMaker {
    /// The computer's name. Many others may have the same.
    QString computer;
    /// The name of the user's home folder there; empty when an earlier version has made the backup.
    QString account {};
    /// Another one for each account of each computer. Earlier versions haven't noted it.
    QString origin {};

    static BackupMaker own();
    bool isSameAs(const BackupMaker& other) const;
    /// Is it certainly another one than this computer's?
    bool isForeign() const;
};
