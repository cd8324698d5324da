#pragma once

#include "Features/Preferences/CloudStorage.h"

#include <QDateTime>

/// Brings the backup in this folder to this computer.
void collectBackup(
    const QString& folder, const CloudTransfer& transfer, const QString& destination);

struct RestoredBackup {
    /// When it was made. Nothing when this computer has only a part of it.
    std::optional<QDateTime> date;
    /// Names what held links that lead elsewhere. These are left out.
    QString leftOutLinks;
};

/// Puts it in the place of the present configuration, unless a sync program has brought one of
/// another identity meanwhile. Without an identity, any will do.
RestoredBackup restoreBackup(
    const QString& collected, const QString& identity, CloudStorage::Missing missing);

/// Puts what a restore has replaced in the place of the present configuration. Its own memory of
/// the backups comes back with it.
void bringBackReplaced(const QString& folder);
