#pragma once

#include "Features/Preferences/CloudStorage.h"

/// Brings the backup in this folder to this computer.
void collectBackup(
    const QString& folder, const CloudTransfer& transfer, const QString& destination);

/// Puts it in the place of the present configuration, unless a sync program has brought one of
/// another identity meanwhile. Without an identity, any will do. What another user has put there
/// asks before it runs as root, and for the permissions of plugins.
CloudStorage::Restored restoreBackup(const QString& collected, const QString& identity,
    CloudStorage::Missing missing, const QString& otherUser);

/// Puts what a restore has replaced in the place of the present configuration. Its own memory of
/// the backups comes back with it.
CloudStorage::Restored bringBackReplaced(const QString& folder);
