#pragma once

#include <QDateTime>
#include <QStringList>

/// Removes something that nobody needs any more, if it is there. A failure is only logged.
void removeLeftover(const QString& path);

/// Removes what a program that crashed has left in a folder for temporary files: all that is older
/// than this date, except the paths in use.
void removeLeftovers(const QString& folder, const QStringList& pathsInUse,
    const QDateTime& date = QDateTime::currentDateTime().addDays(-7));
