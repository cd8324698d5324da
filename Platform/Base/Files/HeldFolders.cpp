#include "Platform/Base/Files/HeldFolders.h"

#include "Platform/Base/Files/PathBytes.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <QSet>
#include <sys/stat.h>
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

/// Opens a folder step by step. Throws at a link of anybody who may not lead there. Answers nothing
/// when the folder can't be opened.
FileDescriptor openWithoutLinksOfOthers(
    const QString& path, const std::function<bool(uint owner)>& mayLead)
{
    constexpr int mostLinks = 40;
    int links = 0;
    FileDescriptor folder(open("/", folderFlags));
    auto names = pathBytes(path).split('/');
    while (folder && !names.isEmpty()) {
        const auto name = names.takeFirst();
        if (name.isEmpty())
            continue;
        FileDescriptor next(openat(folder.number(), name.constData(), folderFlags | O_NOFOLLOW));
        if (next) {
            folder = std::move(next);
            continue;
        }
        const FileDescriptor link(
            openat(folder.number(), name.constData(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat info;
        std::array<char, PATH_MAX> target;
        const auto size = readlinkat(link.number(), "", target.data(), target.size());
        if (size < 0 || fstat(link.number(), &info) != 0 || ++links > mostLinks)
            return {};
        if (info.st_uid != 0 && !mayLead(info.st_uid))
            throw FileError::fromSystem(FileError::Access::Writing, ENOLINK, pathText(name));
        const QByteArray destination(target.data(), size);
        if (destination.startsWith('/'))
            folder = FileDescriptor(open("/", folderFlags));
        names = destination.split('/') + names;
    }
    return folder;
}

bool isSame(const FileDescriptor& first, const FileDescriptor& second)
{
    struct stat one, other;
    return fstat(first.number(), &one) == 0 && fstat(second.number(), &other) == 0
        && one.st_dev == other.st_dev && one.st_ino == other.st_ino;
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

bool HeldFolders::isThisUser(uint user) { return user == getuid(); }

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

void HeldFolders::refuseLinksOfOthers(
    const QStringList& items, const std::function<bool(uint owner)>& mayLead) const
{
    QSet<QString> paths;
    for (const auto& item : items)
        paths.insert(item.left(nameStart(item)));
    for (const auto& path : std::as_const(paths)) {
        const auto folder = openWithoutLinksOfOthers(path, mayLead);
        const auto held = m_folders.find(path);
        // Somebody has just taken the link away that led there, or closed the folder around it.
        if (held != m_folders.end() && held->second && !(folder && isSame(folder, held->second)))
            throw FileError::fromSystem(FileError::Access::Writing, ESTALE, path.chopped(1));
    }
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
