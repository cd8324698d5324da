#pragma once

#include "Features/Preferences/CloudStorage.h"

#include <QDateTime>

struct RestoredBackup {
    QString identity;
    QString computer;
    QDateTime date;
};

/// Puts the backup in this folder in the place of the present configuration, unless a sync program
/// has brought one of another identity meanwhile. Without an identity, any will do. Answers nothing
/// when this computer then has only a part of it.
std::optional<RestoredBackup> restoreBackup(const QString& folder, const QString& identity,
    const CloudTransfer& transfer, CloudStorage::Missing missing);
