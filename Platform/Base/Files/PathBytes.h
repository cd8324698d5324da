#pragma once

#include <QFile>

/// The path as system calls take it. One with a null character leads nowhere: the system would read
/// only what stands before the null, and work on another item than the caller named.
inline QByteArray pathBytes(const QString& path)
{
    return path.contains(QChar::Null) ? QByteArrayLiteral("/dev/null/-") : QFile::encodeName(path);
}
