/*
 * Swaps two folders by path and ends programs that run from a folder. The swap first asks the
 * kernel for one atomic exchange, and falls back to three renames where that isn't supported.
 */
#include "UpdateInstaller/BundleExchange.h"

#include "Platform/Base/Files/Files.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <QDir>
#include <QFile>
#include <unistd.h>

namespace {

void rename(const QByteArray& from, const QByteArray& to)
{
    if (::rename(from.constData(), to.constData()) != 0) {
        throw FileError::fromSystem(FileError::Access::Writing, errno, QFile::decodeName(to));
    }
}

}

void exchangeBundles(const QString& newBundle, const QString& oldBundle)
{
    const auto newPath = QFile::encodeName(newBundle);
    const auto oldPath = QFile::encodeName(oldBundle);
    if (renameat2(AT_FDCWD, newPath.constData(), AT_FDCWD, oldPath.constData(), RENAME_EXCHANGE)
        == 0)
        return;
    // These two mean that the file system or the kernel lacks the exchange; other errors would hit
    // plain renames as well.
    if (errno != EINVAL && errno != ENOSYS)
        throw FileError::fromSystem(FileError::Access::Writing, errno, oldBundle);

    const auto aside = newPath + ".old";
    rename(oldPath, aside);
    try {
        // Nothing lies at the old path until this succeeds, so a failure puts the old folder back
        // before it is reported.
        rename(newPath, oldPath);
    } catch (const FileError&) {
        rename(aside, oldPath);
        throw;
    }
    rename(aside, newPath);
}

void endProcessesIn(const QString& folder)
{
    for (const auto& name : QDir("/proc").entryList(QDir::Dirs)) {
        bool isNumber = false;
        const auto process = name.toInt(&isNumber);
        const auto program = QFile::symLinkTarget("/proc/" + name + "/exe");
        // "self" gives 0, which kill would take for our whole process group.
        if (isNumber && process != getpid() && program.startsWith(folder + '/'))
            kill(process, SIGTERM);
    }
}
