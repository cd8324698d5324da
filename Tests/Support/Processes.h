#pragma once

#include <QFile>

/// Has this process ended? A zombie whose parent doesn't ask for it has, too.
inline bool hasEnded(qint64 process)
{
    QFile status(QStringLiteral("/proc/%1/stat").arg(process));
    const auto line = status.open(QIODevice::ReadOnly) ? status.readAll() : QByteArray();
    return line.isEmpty() || line.contains(") Z ");
}
