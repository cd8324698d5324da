#pragma once

#include <QDateTime>
#include <QList>
#include <QStringList>

/// Chooses which of the replaced backups and configurations stay for users who want them back.
///
/// Those whose menus have come from one another are a line, and each line keeps its own: a second
/// computer that backs up often must not push out what the first one has made.
class BackupThinning {
public:
    struct Copy {
        QString folder;
        QString identity;
        /// See LastBackup.
        QStringList predecessors;
        QDateTime date;
        qint64 size = 0;
        /// It counts in its line, but makes no room.
        bool isInUse = false;
    };

    explicit BackupThinning(QList<Copy> copies);

    /// The folders of those that may go.
    QStringList needless(const QDateTime& now = QDateTime::currentDateTime()) const;
    /// The folders of those that go when a disk lacks so much room, the oldest of each line first.
    /// Those that needn't go stay, the newest of each line, and all of them when that wouldn't be
    /// enough.
    QStringList inTheWay(qint64 lackingRoom) const;

private:
    struct Ranked : Copy {
        /// In its line; the newest has 0.
        qsizetype rank = 0;
        bool isFirstOfWeek = false;
    };
    static QList<QList<Copy>> lines(QList<Copy> copies);

    /// The most wanted first.
    QList<Ranked> m_copies;
};

/// How much this folder's disk lacks for something of this size; 0 when it has enough.
qint64 lackingRoom(const QString& folder, qint64 size);
