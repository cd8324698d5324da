#pragma once

#include <optional>
#include <QDateTime>
#include <QMap>
#include <QString>
#include <QStringList>

/// What the system tells of a running process.
namespace ProcessFacts {

QList<qint64> all();
/// The processes of this user.
QList<qint64> ofThisUser();
/// The one that has started it or, when that has ended, looks after it; 0 when there is none.
qint64 parent(qint64 process);
/// Does it run as root, or hide who it is?
bool isOfRoot(qint64 process);
/// The program's file, also when it has been replaced since; empty when it is secret.
QString executable(qint64 process);
/// The command line, with the program as its first word.
QStringList commandLine(qint64 process);
/// The files of the libraries that it has loaded.
QStringList libraries(qint64 process);
/// Is it writing a whole file, such as a copy? Logs and databases are none.
bool isWritingFile(qint64 process);
/// The value of a variable that the process was started with; empty when it is secret.
QByteArray variable(qint64 process, const QByteArray& name);
/// All of them.
QMap<QString, QString> environment(qint64 process);
/// Does it belong to another session of its user?
bool isInOtherSession(qint64 process);
/// Has it ended, though something of it may still be there?
bool hasEnded(qint64 process);
/// Has its main thread nothing to do at the moment?
bool isWaiting(qint64 process);
/// In seconds since the machine was started; nothing when there is no such process.
std::optional<double> startTime(qint64 process);
/// The date of a moment that is given in seconds since the machine was started.
QDateTime dateOf(double secondsSinceStart);

}
