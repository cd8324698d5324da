/*
 * Finds programs through the links in /proc and asks them to end with SIGTERM, without waiting
 * until they have.
 */
#include "UpdateInstaller/RunningPrograms.h"

#include <csignal>
#include <QDir>
#include <QFile>
#include <unistd.h>

void endProcessesIn(const QString& folder)
{
    for (const auto& name : QDir("/proc").entryList(QDir::Dirs)) {
        bool isNumber = false;
        const auto process = name.toInt(&isNumber);
        const auto program = QFile::symLinkTarget("/proc/" + name + "/exe");
        // The added slash keeps "/a/PlugIns" from matching "/a/PlugInsOld/x". An unreadable link
        // gives an empty text, which never matches.
        if (isNumber && process != getpid() && program.startsWith(folder + '/'))
            kill(process, SIGTERM);
    }
}
