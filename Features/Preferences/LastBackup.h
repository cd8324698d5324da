#pragma once

#include <optional>
#include <QDateTime>
#include <QStringList>

/// What this computer remembers of the backup that it has made or restored last.
struct LastBackup {
    /// See BackupContents. All that the next one may replace: others of this computer too, when it
    /// has restored that of another, and the new one while it takes its place, since a kill then
    /// must not leave one that nobody has made. Earlier versions have noted none.
    QStringList identities;
    /// The name of the one that has made it.
    QString computer;
    /// The one that holds what this computer had then, and the digest of that. Empty when earlier
    /// versions have made it.
    QString identity;
    QString configuration;
    /// The one that another computer has made. Once a different one is restored, it is that
    /// computer's alone again.
    QString restored;

    static LastBackup stored();
    void store() const;
    static void forget();

    /// For the user.
    static QString describe(const QString& computer, const QDateTime& date);
};
