#pragma once

#include "Platform/Base/Files/SystemText.h"

#include <QProcess>

/// Did the program succeed?
inline bool run(const QString& program, const QStringList& arguments)
{
    return QProcess::execute(program, arguments) == 0;
}

/// Has this process ended? A zombie whose parent doesn't ask for it has, too.
inline bool hasEnded(qint64 process)
{
    const auto status = systemText(QStringLiteral("/proc/%1/stat").arg(process));
    return status.isEmpty() || status.contains(") Z ");
}

/// What the process takes of the machine's memory, counted as the system's `kind`: "Pss" has the
/// pages that it shares by their share.
inline qint64 kilobytesOf(qint64 process, const QString& kind)
{
    const auto sizes = systemText(QStringLiteral("/proc/%1/smaps_rollup").arg(process));
    for (const auto& line : sizes.split('\n')) {
        if (line.startsWith(kind + ':'))
            return line.simplified().split(' ').at(1).toLongLong();
    }
    return 0;
}
