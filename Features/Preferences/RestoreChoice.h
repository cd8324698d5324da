#pragma once

#include <QDateTime>
#include <QList>
#include <QString>

/// What users can restore: the backups in the cloud folder, those that were replaced there, and
/// what this computer had before its restores.
struct RestoreChoice {
    struct Item {
        /// For `CloudStorage::restore()`.
        QString identity;
        /// Tells it from the others.
        QString text;
        QDateTime date;
        /// Has somebody else put it into the cloud folder? Then only the user may choose it.
        bool isOfOther = false;
        /// Was it made under another account name? Families share a cloud folder.
        bool mayBeOfOther = false;
    };

    /// The likely one first, those of others last. Among the earlier ones that holds for all that
    /// may be of others.
    QList<Item> items;
    /// False when all of them lie on this computer.
    bool hasBackup = false;
    bool hasCloudFolder = true;
    /// Why the cloud folder or a part of it can't be read, if it is there.
    QString failure {};

    /// What is restored unless the user chooses another one. Empty when they have to choose.
    QString proposed() const;

    /// Reads the cloud folder. Throws when it can't, and there is nothing on this computer either.
    static RestoreChoice present();
    /// For a folder that isn't there: what lies on this computer.
    static RestoreChoice withoutCloud();

private:
    static RestoreChoice withCloud();
};
