#include "Platform/Base/Files/Files.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/ExclusiveRename.h"
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Files/HiddenItem.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Files/OtherCase.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/Places.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/TreeCopy.h"
#include "Platform/Base/Files/TreeRemoval.h"
#include "Platform/Base/Files/WritingError.h"
#include "Platform/Base/Files/WrittenFile.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/WaitUntil.h"

#include <cerrno>
#include <fcntl.h>
#include <QFileInfo>
#include <sys/stat.h>
#include <sys/sysmacros.h>

using namespace std::chrono_literals;

namespace {

using Access = FileError::Access;

[[noreturn]] void fail(Access access, const QString& path, int systemError = errno)
{
    throw FileError::fromSystem(access, systemError, path);
}

QByteArray encoded(const QString& path) { return pathBytes(withoutLastSlash(path)); }

QString parentOf(const QString& path)
{
    const auto slash = path.lastIndexOf('/');
    return slash < 0 ? "." : slash == 0 ? "/" : path.left(slash);
}

QDateTime date(const statx_timestamp& time)
{
    return QDateTime::fromMSecsSinceEpoch(time.tv_sec * 1000 + time.tv_nsec / 1'000'000);
}

FileAttributes::Type typeOf(int mode)
{
    switch (mode & S_IFMT) {
    case S_IFREG: return FileAttributes::Type::File;
    case S_IFDIR: return FileAttributes::Type::Folder;
    case S_IFLNK: return FileAttributes::Type::Link;
    default: return FileAttributes::Type::Other;
    }
}

QByteArray nameOf(const QString& path) { return pathBytes(path.section('/', -1)); }

FileDescriptor openParent(const QString& path)
{
    return FileDescriptor(
        open(pathBytes(parentOf(path)).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

/// All at once: a part of it would pass for the whole.
void removeCopy(const QString& copy)
{
    const auto parent = openParent(copy);
    HiddenItem unwanted(parent.number(), nameOf(copy));
    if (!unwanted.take(nameOf(copy)) || !unwanted.remove())
        Log::warning("[Files] An unfinished move has left its copy: ", placeOf(copy));
}

/// The original gets hidden before anything of it goes: should this process be killed, no
/// part of a folder stays beside the complete copy.
void removeOriginal(const QString& source, const QString& copy, const CopiedItems& copied)
{
    const auto name = nameOf(source);
    const auto parent = openParent(source);
    HiddenItem original(parent.number(), name);
    if (!original.take(name)) {
        // Somebody has deleted it already.
        if (errno == ENOENT)
            return;
        if (errno != EXDEV)
            fail(Access::Writing, source);
        // Some folders of live systems can't get another name.
        return Files::remove(source);
    }
    try {
        // Once more, since from now on nobody finds it to change it.
        copied.requireUnchanged(original.folder(), original.name(), source);
    } catch (const FileError& error) {
        // The copy lacks the change, and has just appeared, so nobody uses it yet.
        if (original.show(source) && error.systemError == EINPROGRESS)
            removeCopy(copy);
        throw;
    }
    if (!original.remove()) {
        const int systemError = errno;
        original.show(source);
        fail(Access::Writing, source, systemError);
    }
}

/// For disks that take names which differ only in case for the same: there the item itself has its
/// new name already. False when another one has it.
bool renameInCase(const QString& source, const QString& destination)
{
    if (!isInOtherCase(destination, source))
        return false;
    // Disks on a network, among others, go on telling of a name for a second.
    const auto rename = [](const QString& from, const QString& to) {
        const auto isFree = [&] { return !Files::isTaken(to); };
        return waitUntil(3s, isFree, 50ms)
            && ::rename(pathBytes(from).constData(), pathBytes(to).constData()) == 0;
    };
    // On FAT a change of the case alone would be none.
    const auto between = uniqueDestinationPath(source);
    if (!rename(source, between))
        return false;
    const bool isRenamed = rename(between, destination);
    if (!isRenamed)
        rename(between, source);
    return isRenamed;
}

off_t sizeOf(const FileDescriptor& file)
{
    struct stat info { };
    return fstat(file.number(), &info) == 0 ? info.st_size : 0;
}

/// Takes the space before a byte is written, so that a full disk leaves the file as it was. False
/// when there isn't enough; nothing when the disk can't tell, as on many shares.
std::optional<bool> takeSpace(const FileDescriptor& file, off_t start, off_t size)
{
    if (size == 0 || fallocate(file.number(), FALLOC_FL_KEEP_SIZE, start, size) == 0)
        return true;
    if (errno != ENOSPC && errno != EDQUOT)
        return std::nullopt;
    const int systemError = errno;
    // Gives back what it got.
    (void)!ftruncate(file.number(), sizeOf(file));
    errno = systemError;
    return false;
}

/// What takes more room than the old contents comes first. When that fails, they are still there.
bool replaceIn(const FileDescriptor& file, const QByteArray& contents)
{
    const auto size = contents.size();
    const auto oldSize = sizeOf(file);
    const auto replaced = std::min<qsizetype>(oldSize, size);
    const auto hasSpace = takeSpace(file, 0, size);
    if (hasSpace == false)
        return false;
    const auto write = [&](qsizetype start, qsizetype end) {
        // Pipes have no places, and are written from the beginning.
        lseek(file.number(), start, SEEK_SET);
        return file.write(contents.constData() + start, size_t(end - start));
    };
    // Shares may notice only then that they are full.
    const bool needsCheck = !hasSpace && replaced > 0 && replaced < size;
    if (!write(replaced, size) || (needsCheck && isLoss(fdatasync(file.number())))) {
        const int systemError = errno;
        (void)!ftruncate(file.number(), oldSize);
        errno = systemError;
        return false;
    }
    return write(0, replaced) && (oldSize <= size || ftruncate(file.number(), size) == 0);
}

bool appendTo(const FileDescriptor& file, const QByteArray& contents)
{
    const auto oldSize = sizeOf(file);
    if (takeSpace(file, oldSize, contents.size()) == false)
        return false;
    qsizetype written = 0;
    const auto writeAll = [&] {
        while (written < contents.size()) {
            const auto count = write(
                file.number(), contents.constData() + written, size_t(contents.size() - written));
            if (count < 0)
                return false;
            written += count;
        }
        // Shares may tell only at a close that they are full.
        return FileDescriptor(fcntl(file.number(), F_DUPFD_CLOEXEC, 0)).close();
    };
    if (writeAll())
        return true;
    const int systemError = errno;
    // A second try would double the piece. Somebody else may have added something to it.
    if (const auto size = sizeOf(file); size > oldSize && size <= oldSize + written)
        (void)!ftruncate(file.number(), oldSize);
    errno = systemError;
    return false;
}

/// Opening a named pipe would wait for its reader.
FileDescriptor openForWriting(const QByteArray& path, int flags)
{
    FileDescriptor file(open(path.constData(), flags | O_NONBLOCK, 0666));
    if (file)
        fcntl(file.number(), F_SETFL, flags);
    else if (errno == ENXIO)
        errno = EPIPE;
    return file;
}

/// Nothing stays of a new file.
[[noreturn]] void failToWrite(const QString& path, bool isNew, int systemError = errno)
{
    const FileDescriptor folder(
        open(pathBytes(parentOf(path)).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    const int reason = writingError(folder.number(), QFileInfo(path).fileName(), systemError);
    if (isNew)
        unlink(pathBytes(path).constData());
    fail(Access::Writing, path, reason);
}

void writeInPlace(const QString& path, const QByteArray& contents, int mode)
{
    const auto name = pathBytes(path);
    const int flags = O_WRONLY | O_CREAT | O_CLOEXEC | mode;
    FileDescriptor file(open(name.constData(), flags | O_EXCL, 0666));
    const bool isNew(file);
    if (!isNew)
        file = openForWriting(name, flags);
    // Servers that the file manager has opened let a file only be replaced. With a new one beside
    // it, the old contents stay when the server is full.
    if (!file && errno == EOPNOTSUPP && mode != O_APPEND)
        return Files::replaceContents(path, contents);
    const auto& write = mode == O_APPEND ? appendTo : replaceIn;
    if (!file || !write(file, contents) || !closeWritten(file, AT_FDCWD, name.constData()))
        failToWrite(path, isNew);
}

/// After a look that failed: true, or throws when it can't tell.
bool isNothingThere(const QString& path)
{
    const auto error = FileError::fromSystem(Access::Reading, errno, path);
    if (!error.isMissingItem())
        throw error;
    return true;
}

bool isPrivateFolder(const QByteArray& path)
{
    struct stat info;
    return lstat(path.constData(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == geteuid()
        && (info.st_mode & 0777) == 0700;
}

}

std::optional<FileAttributes> Files::attributes(const QString& path)
{
    struct statx info;
    if (statx(AT_FDCWD, encoded(path).constData(), AT_SYMLINK_NOFOLLOW,
            STATX_BASIC_STATS | STATX_BTIME, &info)
        != 0)
        return std::nullopt;
    FileAttributes attributes {
        .type = typeOf(info.stx_mode),
        .size = static_cast<qint64>(info.stx_size),
        .allocatedSize = static_cast<qint64>(info.stx_blocks) * 512,
        .permissions = info.stx_mode & 07777,
        .owner = info.stx_uid,
        .group = info.stx_gid,
        .modified = date(info.stx_mtime),
        .created = {},
        .device = makedev(info.stx_dev_major, info.stx_dev_minor),
        .inode = info.stx_ino,
        .names = info.stx_nlink,
        .isMountPoint = (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0,
        .isLocked = (info.stx_attributes & (STATX_ATTR_IMMUTABLE | STATX_ATTR_APPEND)) != 0,
    };
    if (info.stx_mask & STATX_BTIME)
        attributes.created = date(info.stx_btime);
    return attributes;
}

FileAttributes Files::requiredAttributes(const QString& path)
{
    const auto found = attributes(path);
    if (!found)
        fail(Access::Reading, path);
    return *found;
}

bool Files::exists(const QString& path) { return access(pathBytes(path).constData(), F_OK) == 0; }

bool Files::isFound(const QString& path) { return exists(path) || !isNothingThere(path); }

bool Files::isFolder(const QString& path)
{
    struct stat info;
    return stat(pathBytes(path).constData(), &info) == 0 && S_ISDIR(info.st_mode);
}

bool Files::isLink(const QString& path)
{
    const auto item = attributes(path);
    return item && item->type == FileAttributes::Type::Link;
}

bool Files::isTaken(const QString& path) { return attributes(path).has_value(); }

QStringList Files::list(const QString& folder)
{
    FolderReader reader(folder);
    QStringList names;
    while (const auto name = reader.next())
        names.append(pathText(*name));
    names.sort();
    return names;
}

QByteArray Files::contents(const QString& path)
{
    const auto file = openRegularFile(path);
    struct stat info;
    if (fstat(file.number(), &info) != 0)
        fail(Access::Reading, path);
    QByteArray contents;
    // One more than its size, to see the end at once. Files without one, as in /proc, grow.
    constexpr qsizetype leastRoom = 4096;
    qsizetype length = 0;
    while (true) {
        contents.resize(std::max({ length + leastRoom, length * 2, qsizetype(info.st_size) + 1 }));
        ssize_t count;
        while (
            (count = read(file.number(), contents.data() + length, contents.size() - length)) > 0)
            length += count;
        if (count < 0)
            fail(Access::Reading, path);
        if (length < contents.size())
            break;
    }
    contents.truncate(length);
    return contents;
}

bool Files::isMissing(const QString& path) { return !isTaken(path) && isNothingThere(path); }

void Files::requireFolder(const QString& path)
{
    struct stat attributes;
    if (stat(encoded(path).constData(), &attributes) != 0)
        fail(Access::Reading, path);
    if (!S_ISDIR(attributes.st_mode))
        fail(Access::Reading, path, ENOTDIR);
}

void Files::createFile(const QString& path, const QByteArray& contents, int mode)
{
    const auto target = encoded(path);
    FileDescriptor file(open(target.constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (!file) {
        const int systemError = errno;
        failToWrite(systemError == EACCES ? parentOf(path) : path, false, systemError);
    }
    if (!file.write(contents.constData(), size_t(contents.size()))
        || !closeWritten(file, AT_FDCWD, target.constData()))
        failToWrite(path, true);
}

void Files::makeFolder(const QString& path, int mode)
{
    const auto folder = withoutLastSlash(path);
    // Such a path was never expanded. Whoever typed "rm -r ~" to be rid of the folder would delete
    // their home folder.
    if ((folder == "~" || folder.endsWith("/~")) && !isFolder(folder))
        fail(Access::Writing, folder, ENOENT);
    if (mkdir(pathBytes(folder).constData(), mode) == 0)
        return;
    if (errno == ENOENT && parentOf(folder) != folder) {
        makeFolder(parentOf(folder));
        if (mkdir(pathBytes(folder).constData(), mode) == 0)
            return;
    }
    // Somebody else may have made it just now.
    const int systemError = errno;
    if (isFolder(folder))
        return;
    // A link may lead to a disk that isn't connected. A share may let in only the user who has
    // connected it, or have lost its server.
    if (systemError == EEXIST && !exists(folder)) {
        const int reason = errno;
        fail(
            Access::Writing, reason == ENOENT ? QFileInfo(folder).symLinkTarget() : folder, reason);
    }
    failToWrite(systemError == EACCES ? parentOf(folder) : path, false, systemError);
}

void Files::copy(const QString& source, const QString& destination)
{
    copy(source, destination, {});
}

void Files::copy(const QString& source, const QString& destination, const CopyStep& step)
{
    TreeCopy::refuseWayIntoItself(withoutLastSlash(source), withoutLastSlash(destination));
    TreeCopy::run(
        withoutLastSlash(source), withoutLastSlash(destination), TreeCopy::Owner::Caller, step);
}

std::vector<FileError> Files::copyWhatIsPossible(
    const QString& source, const QString& destination, const CopyStep& step)
{
    TreeCopy::refuseWayIntoItself(withoutLastSlash(source), withoutLastSlash(destination));
    std::vector<FileError> leftOut;
    TreeCopy::run(withoutLastSlash(source), withoutLastSlash(destination), TreeCopy::Owner::Caller,
        step, &leftOut);
    return leftOut;
}

void Files::move(const QString& source, const QString& destination)
{
    move(source, destination, {});
}

void Files::move(const QString& source, const QString& destination, const CopyStep& step)
{
    Places().refuseMove(source);
    if (renameExclusively(
            AT_FDCWD, encoded(source).constData(), AT_FDCWD, encoded(destination).constData()))
        return;
    const int systemError = errno;
    if (systemError == EEXIST
        && renameInCase(withoutLastSlash(source), withoutLastSlash(destination)))
        return;
    TreeCopy::refuseWayIntoItself(withoutLastSlash(source), withoutLastSlash(destination));
    // The message names the item that lacks the right.
    if (systemError == EACCES || systemError == EPERM)
        TreeRemoval::requireRights(withoutLastSlash(source));
    if (systemError != EXDEV && !isTaken(source))
        fail(Access::Writing, source, systemError);
    if (systemError != EXDEV)
        failToWrite(destination, false, systemError);

    // The end of the program waits for the removal, too.
    const RunningCopies::Entry running;
    // Each of the steps takes its time.
    const HeldFolders held({ source });
    const auto original = held.wayTo(withoutLastSlash(source));
    const auto copied = held.go([&] {
        // Before the copy: a move that fails at the end would leave the item in both places.
        TreeRemoval::requireRights(original);
        return TreeCopy::run(original, withoutLastSlash(destination), TreeCopy::Owner::Kept, step);
    });
    try {
        removeOriginal(original, withoutLastSlash(destination), copied);
    } catch (const FileError& error) {
        if (error.systemError == EINPROGRESS)
            fail(Access::Writing, source, EINPROGRESS);
        // A part of it may have gone, so people must know that the copy is the whole one.
        Log::warning("[Files] Moved, but not removed: ", error);
        fail(Access::Writing, source, ENOTRECOVERABLE);
    }
}

void Files::remove(const QString& path) { TreeRemoval::run(path); }

void Files::replaceContents(const QString& path, const QByteArray& contents, int newFileMode)
{
    FileReplacement replacement(path, newFileMode);
    replacement.write(contents.constData(), contents.size());
    replacement.finish();
}

void Files::writeContents(const QString& path, const QByteArray& contents)
{
    writeInPlace(path, contents, 0);
}

void Files::appendContents(const QString& path, const QByteArray& contents)
{
    writeInPlace(path, contents, O_APPEND);
}

QString Files::temporaryFolder()
{
    auto parent = qgetenv("TMPDIR");
    if (parent.isEmpty())
        parent = "/tmp";
    const auto folder = parent + "/net.brenlow.Tevolta.pro-" + QByteArray::number(geteuid());
    if (mkdir(folder.constData(), 0700) == 0 || isPrivateFolder(folder))
        return pathText(folder);

    // The name is taken by something that others may look into.
    static const auto own = [&] {
        auto name = folder + "-XXXXXX";
        if (!mkdtemp(name.data()))
            fail(Access::Writing, pathText(name));
        return pathText(name);
    }();
    return own;
}
