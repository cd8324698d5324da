#include "Platform/Base/Files/ExtractionFolder.h"

#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/LinkMaking.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/WritingError.h"
#include "Platform/Base/Files/WrittenFile.h"

#include <array>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QScopeGuard>
#include <sys/stat.h>

namespace {

constexpr int folderFlags = O_PATH | O_DIRECTORY | O_CLOEXEC;

/// A link may have come with this archive or an earlier one, to get files out of the folder.
ArchiveError noFolder(const QByteArray& path)
{
    return ArchiveError("The archive holds a path through a link or something else that is no "
                        "folder: "
        + QString::fromUtf8(path));
}

std::array<timespec, 2> times(const timespec& modified)
{
    return { timespec { .tv_sec = 0, .tv_nsec = UTIME_OMIT }, modified };
}

/// Does the disk take small and capital letters for the same, as most sticks do? The item's name
/// has small ones.
bool ignoresCase(int folder, const QByteArray& item)
{
    return faccessat(folder, item.toUpper().constData(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
}

}

ExtractionFolder::ExtractionFolder(const QString& path, Archive::Owners owners)
    : m_path(path)
    , m_restoresOwners(owners == Archive::Owners::Restored)
{
    Files::makeFolder(path);
    m_folder = FileDescriptor(open(pathBytes(path).constData(), folderFlags));
    if (!m_folder)
        fail({}, errno);
}

void ExtractionFolder::fail(const QByteArray& name, int systemError) const
{
    const auto path = m_path + '/' + pathText(name);
    throw FileError::fromSystem(FileError::Access::Writing,
        writingError(m_folder.number(), QFileInfo(path).fileName(), systemError), path);
}

ExtractionFolder::Place ExtractionFolder::find(const QByteArray& path, bool makesFolders)
{
    // It could hold thousands of folders in each other, and no program could open the last.
    if (path.size() >= PATH_MAX)
        throw ArchiveError("The archive holds a path that is too long");
    Place place { FileDescriptor(openat(m_folder.number(), ".", folderFlags)), {}, {} };
    for (const auto& part : path.split('/')) {
        if (part.isEmpty() || part == ".")
            continue;
        if (part == "..")
            throw ArchiveError(
                "The archive holds a path that leads out: " + QString::fromUtf8(path));
        if (!place.name.isEmpty()) {
            const auto* name = place.name.constData();
            if (makesFolders && mkdirat(place.folder.number(), name, 0777) == 0)
                m_madeOnTheWay.insert(place.path);
            else if (makesFolders && errno != EEXIST)
                fail(place.path, errno);
            FileDescriptor next(openat(place.folder.number(), name, folderFlags | O_NOFOLLOW));
            if (!next && errno == ENOTDIR)
                throw noFolder(path);
            if (!next)
                fail(path, errno);
            place.folder = std::move(next);
        }
        place.name = part;
        place.path += '/' + part;
    }
    return place;
}

void ExtractionFolder::replace(const Place& place, const QByteArray& path,
    const std::function<int(int folder, const char* name)>& make)
{
    const int folder = place.folder.number();
    // No `HiddenItem`: its note would take as long as a small file, and whoever kills this process
    // has half an archive to remove anyway.
    const auto temporary
        = ".new-" + QByteArray::number(QRandomGenerator::system()->generate64(), 36);
    const auto* name = temporary.constData();
    // Also after a success: when both are names of one file, the system renames nothing.
    const auto removal = qScopeGuard([&] { unlinkat(folder, name, 0); });
    if (make(folder, name) != 0)
        fail(path, errno);
    // It would take the place of another one from this archive.
    const auto other = std::exchange(m_items[pathText(place.path).toLower()], place.path);
    if (!other.isEmpty() && other != place.path && ignoresCase(folder, temporary))
        fail(path, ENOTUNIQ);
    if (renameat(folder, name, folder, place.name.constData()) != 0)
        fail(path, errno);
}

void ExtractionFolder::addFolder(const Item& item)
{
    const auto place = find(item.name, true);
    // The archive's own top folder is the one that was asked for, and stays as it is.
    if (place.name.isEmpty())
        return;
    const auto* name = place.name.constData();
    // Its owner can always put something in and delete it again.
    const mode_t mode = S_IRWXU | (item.permissions & 0777);
    // One that is there already stays as open as it was to those who share it.
    if (mkdirat(place.folder.number(), name, mode) != 0 && errno != EEXIST)
        fail(item.name, errno);
    const FileDescriptor folder(
        openat(place.folder.number(), name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!folder && errno == ENOTDIR)
        throw noFolder(item.name);
    if (!folder)
        fail(item.name, errno);
    if (m_restoresOwners
        && (fchown(folder.number(), item.owner, item.group) != 0
            || !setMode(folder.number(), item.permissions)))
        fail(item.name, errno);
    struct stat made;
    // In some archives it comes after what it holds.
    if (!m_restoresOwners && m_madeOnTheWay.contains(place.path)
        && (fstat(folder.number(), &made) != 0
            || !setMode(folder.number(), int(made.st_mode & (mode | S_ISGID)))))
        fail(item.name, errno);
    if (item.modified)
        m_folders.push_back(item);
}

void ExtractionFolder::addFile(const Item& item, const Read& read)
{
    const auto place = find(item.name, true);
    if (place.name.isEmpty())
        fail(item.name, EISDIR);
    replace(place, item.name, [&](int folder, const char* name) {
        // The user's mask holds also for what somebody else has packed.
        const mode_t mode = 0600 | (m_restoresOwners ? 0 : item.permissions & 0777);
        FileDescriptor file(
            openat(folder, name, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, mode));
        struct stat made;
        if (!file || fstat(file.number(), &made) != 0)
            return -1;
        std::vector<char> buffer(256 * 1024);
        while (const auto size = read(buffer.data(), buffer.size())) {
            if (!file.write(buffer.data(), size))
                fail(item.name, errno);
        }
        if (m_restoresOwners && fchown(file.number(), item.owner, item.group) != 0)
            fail(item.name, errno);
        const auto allowed = m_restoresOwners ? 07777 : made.st_mode & 0777;
        if (!setMode(file.number(), item.permissions & int(allowed)))
            fail(item.name, errno);
        if (item.modified)
            futimens(file.number(), times(*item.modified).data());
        return closeWritten(file, folder, name) ? 0 : -1;
    });
}

void ExtractionFolder::addLink(const Item& item, const QByteArray& target)
{
    const auto place = find(item.name, true);
    replace(place, item.name, [&](int folder, const char* name) {
        const int error = makeLink(folder, name, target.constData(), [&] {
            if (m_restoresOwners)
                fchownat(folder, name, item.owner, item.group, AT_SYMLINK_NOFOLLOW);
            if (item.modified)
                utimensat(folder, name, times(*item.modified).data(), AT_SYMLINK_NOFOLLOW);
        });
        if (error != 0)
            fail(item.name, error);
        return 0;
    });
}

void ExtractionFolder::addHardLink(const Item& item, const QByteArray& existing)
{
    const auto place = find(item.name, true);
    const auto source = find(existing, false);
    replace(place, item.name, [&](int folder, const char* name) {
        const int result = linkat(source.folder.number(), source.name.constData(), folder, name, 0);
        // So disks answer that know no such links.
        if (result != 0 && errno == EPERM)
            errno = EOPNOTSUPP;
        return result;
    });
}

void ExtractionFolder::rename(const QByteArray& name, const QByteArray& newName)
{
    const auto old = find(name, false);
    const auto place = find(newName, true);
    if (renameat(old.folder.number(), old.name.constData(), place.folder.number(),
            place.name.constData())
        != 0)
        fail(newName, errno);
}

void ExtractionFolder::finish()
{
    for (auto item = m_folders.rbegin(); item != m_folders.rend(); ++item) {
        const auto place = find(item->name, false);
        utimensat(place.folder.number(), place.name.constData(), times(*item->modified).data(),
            AT_SYMLINK_NOFOLLOW);
    }
}
