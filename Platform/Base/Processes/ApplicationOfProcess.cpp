#include "Platform/Base/Processes/ApplicationOfProcess.h"

#include <QFile>

std::optional<DesktopEntry> applicationOfProcess(qint64 processId)
{
    QFile environment(QStringLiteral("/proc/%1/environ").arg(processId));
    if (!environment.open(QIODevice::ReadOnly))
        return std::nullopt;

    // Starters leave both; the number tells the application from its children, who inherit them.
    const QByteArray fileKey = "GIO_LAUNCHED_DESKTOP_FILE=";
    const QByteArray processKey = "GIO_LAUNCHED_DESKTOP_FILE_PID=";
    QString file;
    bool isTheApplication = false;
    for (const auto& variable : environment.readAll().split('\0')) {
        if (variable.startsWith(fileKey))
            file = QFile::decodeName(variable.mid(fileKey.size()));
        else if (variable.startsWith(processKey))
            isTheApplication = variable.mid(processKey.size()).toLongLong() == processId;
    }
    return isTheApplication && !file.isEmpty() ? DesktopEntries::read(file) : std::nullopt;
}
