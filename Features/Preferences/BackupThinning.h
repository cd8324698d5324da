#pragma once

#include "Features/Preferences/BackupMaker.h"

#include <optional>
#include <QDateTime>
#include <QList>
#include <QStringList>

/// Chooses which of the replaced backups and configurations stay for users who want them back.
///
/// Each computer keeps its own: a second one that backs up often must not push out what the first
/// one has made.
class BackupThinning {
public:
    struct Copy {
        QString folder;
        QString identity;
        BackupMaker maker;
        QDateTime date;
        qint64 size = 0;
        /// It counts among those of its computer, but makes no room.
        bool isInUse = false;
        /// Where the dates don't tell in which order they came: a clock may have been wrong.
        std::optional<QDateTime> order {};
    };

    explicit BackupThinning(QList<Copy> copies);

    /// The folders of those that may go.
    QStringList needless(const QDateTime& now = QDateTime::currentDateTime()) const;
    /// The folders of those that go when a disk lacks so much room, the oldest of each computer
    /// first. Those that needn't go stay, the newest of each computer, and all of them when that
    /// wouldn't be enough.
    QStringList inTheWay(qint64 lackingRoom) const;

private:
    struct Ranked : Copy {
        /// Among those of its computer; the newest has 0.
        qsizetype rank = 0;
        /// The last of one of the newest days, or of the weeks before them.
        bool endsDayOrWeek = false;
    };

    /// The most wanted first.
    QList<Ranked> m_copies;
};

/// How much this folder's disk lacks for something of this size; 0 when it has enough.
qint64 lackingRoom(const QString& folder, qint64 size);
