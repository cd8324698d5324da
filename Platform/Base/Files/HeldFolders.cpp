#include "Platform/Base/Files/HeldFolders.h"

#include "Platform/Base/Files/PathBytes.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace {

/// What people have searched for may lie in thousands, and a process can open only so many.
constexpr size_t mostFolders = 100;

constexpr int folderFlags = O_PATH | O_DIRECTORY | O_CLOEXEC;

/// Where the name begins. A slash at the end belongs to it.
qsizetype nameStart(const QString& item)
{
    qsizetype end = item.size() - 1;
    while (end > 0 && item[end] == '/')
        --end;
    return item.lastIndexOf('/', end) + 1;
}

/// With the number of this process, so that others can go it. The dot makes it the folder itself
/// also for those who look at the last part alone, which is a link.
QString wayInto(const FileDescriptor& folder)
{
    return QStringLiteral("/proc/%1/fd/%2/./").arg(getpid()).arg(folder.number());
}

}

HeldFolders::HeldFolders(const QStringList& items)
{
    for (const auto& item : items) {
        const auto path = item.left(nameStart(item));
        if (m_folders.contains(path) || m_folders.size() == mostFolders)
            continue;
        const auto folder = path.isEmpty() ? QByteArray(".") : pathBytes(path);
        m_folders.emplace(path, open(folder.constData(), folderFlags));
    }
}

HeldFolders HeldFolders::inner(const QStringList& items) const
{
    HeldFolders inner { QStringList() };
    for (const auto& item : items) {
        const auto path = item.left(nameStart(item));
        // The last one is the nearest.
        const auto isAround = [&](const auto& held) { return path.startsWith(held.first); };
        const auto outer = std::find_if(m_folders.rbegin(), m_folders.rend(), isAround);
        if (outer == m_folders.rend() || !outer->second)
            continue;
        FileDescriptor folder(openat(outer->second.number(), ".", folderFlags));
        for (const auto& name : path.mid(outer->first.size()).split('/', Qt::SkipEmptyParts)) {
            folder = FileDescriptor(
                openat(folder.number(), pathBytes(name).constData(), folderFlags | O_NOFOLLOW));
        }
        if (!folder)
            throw FileError::fromSystem(FileError::Access::Writing, ESTALE, item);
        inner.m_folders.emplace(path, std::move(folder));
    }
    return inner;
}

QString HeldFolders::wayTo(const QString& item) const
{
    const auto start = nameStart(item);
    const auto folder = m_folders.find(item.left(start));
    const bool isHeld = folder != m_folders.end() && folder->second;
    return isHeld ? wayInto(folder->second) + item.mid(start) : item;
}

QStringList HeldFolders::waysTo(const QStringList& items) const
{
    QStringList ways;
    for (const auto& item : items)
        ways.append(wayTo(item));
    return ways;
}

QString HeldFolders::pathOf(const QString& way) const
{
    for (const auto& [path, folder] : m_folders) {
        const auto start = wayInto(folder);
        if (way + '/' == start || way == start + '.')
            return path.size() > 1 ? path.chopped(1) : path;
        if (way.startsWith(start))
            return path + way.mid(start.size());
    }
    return way;
}
