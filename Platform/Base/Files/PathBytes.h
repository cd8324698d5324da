#pragma once

#include <QByteArray>
#include <QString>

// Names on a disk are bytes, most of them UTF-8. In a text each byte that isn't stands as a
// character of Unicode's private area, so that the text leads back to the file.

QString pathText(const QByteArray& bytes);

/// The path as system calls take it. One with a null character leads nowhere: the system would read
/// only what stands before the null, and work on another item than the caller named.
QByteArray pathBytes(const QString& path);

/// The same for any text that a path may stand in, such as the arguments of a program.
QByteArray textBytes(const QString& text);

/// For people, who see "�" for such a byte, as in file managers.
QString shownNames(const QString& text);

/// Lets libraries read and write such names, also when the session names a locale that isn't
/// installed: Qt then leaves "C", which knows no letters but those of English. Call it when the
/// application object is there.
void readNamesAsUtf8();
