#pragma once

#include "Features/Preferences/CloudStorage.h"

#include <QDateTime>

/// Brings the backup in this folder to this computer.
void collectBackup(
    const QString& folder, const CloudTransfer& transfer, const QString& destination);

/// Puts it in the place of the present configuration, unless a sync program has brought one of
/// another identity meanwhile. Without an identity, any will do. Answers when it was made, and
/// nothing when this computer then has only a part of it.
std::optional<QDateTime> restoreBackup(
    const QString& collected, const QString& identity, CloudStorage::Missing missing);

/// Exchanges the present configuration and the one that the last restore has replaced.
void bringBackReplaced();
