#pragma once

#include "Features/Preferences/CloudStorage.h"

#include <QDateTime>

struct RestoredBackup {
    QString identity;
    QString computer;
    QDateTime date;
};

/// Brings the backup in this folder to this computer.
void collectBackup(
    const QString& folder, const CloudTransfer& transfer, const QString& destination);

/// Puts it in the place of the present configuration, unless a sync program has brought one of
/// another identity meanwhile. Without an identity, any will do. Answers nothing when this computer
/// then has only a part of it.
std::optional<RestoredBackup> restoreBackup(
    const QString& collected, const QString& identity, CloudStorage::Missing missing);
