#include "Platform/Base/Files/TreeCopy.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/ExclusiveRename.h"
#include "Platform/Base/Files/ExtendedAttributesCopy.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/HiddenItem.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/LeftToItsComputer.h"
#include "Platform/Base/Files/LinkMaking.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/UnheldError.h"
#include "Platform/Base/Files/WritingError.h"
#include "Platform/Base/Files/WrittenFile.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Queues/WaitUntil.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <fcntl.h>
#include <limits>
#include <linux/posix_acl.h>
#include <memory>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <vector>

using namespace std::chrono_literals;

namespace {

using Access = FileError::Access;

/// A name in an open folder, with the whole path for messages.
struct Place {
    int folder;
    QByteArray name;
    QString path;

    Place child(int openFolder, const QByteArray& childName) const
    {
        return { openFolder, childName, path + '/' + pathText(childName) };
    }
    [[noreturn]] void fail(Access access, int systemError = errno) const
    {
        const int reason = access == Access::Writing
            ? writingError(folder, pathText(name), systemError)
            : systemError;
        throw FileError::fromSystem(access, reason, path);
    }
    FileDescriptor open(int flags, Access access, mode_t mode = 0) const
    {
        FileDescriptor file(openat(folder, name.constData(), flags | O_NOFOLLOW | O_CLOEXEC, mode));
        if (!file)
            fail(access);
        return file;
    }
};

/// Whether the folder has a list of who may do what there, or one for what is made in it.
bool hasRules(int folder, const char* list)
{
    // By its path, since the folder may be open only as the way to what is in it.
    const auto path = "/proc/self/fd/" + QByteArray::number(folder);
    return getxattr(path.constData(), list, nullptr, 0) > 0;
}

enum class Groups { Own, All };

/// When the original has a list of who may do what, the rights of groups stand there, and in the
/// mode the most that anybody in the list may have. This is the mode without that list.
mode_t modeWithoutRules(int original, mode_t mode, Groups groups = Groups::Own)
{
    std::array<quint16, 1 << 13> list;
    const auto size = fgetxattr(original, "system.posix_acl_access", list.data(), sizeof list);
    if (size <= 0)
        return mode;
    mode_t rights = 0;
    // Behind the version come the kind, the rights and the number of each.
    for (ssize_t entry = 2; entry * 2 < size; entry += 4) {
        if (list[entry] == ACL_GROUP_OBJ || (groups == Groups::All && list[entry] == ACL_GROUP))
            rights |= list[entry + 1];
    }
    return mode & (~S_IRWXG | rights << 3);
}

/// The mode in which a copy in this folder begins. What was open only to single people isn't to
/// those who share the folder.
mode_t modeAtFirst(int original, mode_t mode, int folder)
{
    const mode_t ownMode = modeWithoutRules(original, mode);
    return ownMode != mode && hasRules(folder, "system.posix_acl_default")
        ? modeWithoutRules(original, mode, Groups::All)
        : ownMode;
}

/// Whether others may join in where the folder's copy is shared with them.
bool isOpenToOthers(int folder, mode_t mode)
{
    return (mode & S_IWUSR) && (mode & S_IRGRP) && !hasRules(folder, "system.posix_acl_access");
}

/// Could other items beside this one still be copied?
bool isOnlyOfItem(const FileError& error)
{
    // It may have gone since the list of its folder was read.
    if (error.code() == FileError::NoSuchFileForReading
        || error.code() == FileError::ReadNoPermission)
        return true;
    // The folders of servers that GNOME connects don't tell where a link leads.
    if (error.code() == FileError::ReadUnknown)
        return error.systemError == EIO || error.systemError == ESTALE
            || error.systemError == ENOSYS;
    constexpr std::array reasons { EOPNOTSUPP, ENOTUNIQ, EINVAL, EILSEQ, ENAMETOOLONG, EFBIG };
    return std::ranges::count(reasons, error.systemError) > 0;
}

/// Asks a network disk for it, so not for each file.
bool isOnDiskWith(int item, unsigned long flag)
{
    struct statvfs disk;
    return fstatvfs(item, &disk) == 0 && (disk.f_flag & flag) != 0;
}

/// Nobody may write on a disc, but whoever copies something from there goes on working with it.
mode_t forWorkingOn(int original, mode_t mode)
{
    return (mode & S_IWUSR) == 0 && isOnDiskWith(original, ST_RDONLY) ? mode | S_IWUSR : mode;
}

/// On sticks from elsewhere programs have no rights but those of who runs them. A copy would get
/// them on the computer's own disk.
bool losesRights(int original, const struct stat& info, int copy)
{
    constexpr auto* capabilities = "security.capability";
    const bool hasCapabilities = geteuid() == 0 && fgetxattr(copy, capabilities, nullptr, 0) > 0;
    const bool hasRights
        = S_ISREG(info.st_mode) && (hasCapabilities || (info.st_mode & (S_ISUID | S_ISGID)) != 0);
    if (!hasRights || !isOnDiskWith(original, ST_NOSUID))
        return false;
    fremovexattr(copy, capabilities);
    return true;
}

class Copier {
public:
    Copier(TreeCopy::Owner owner, uint user, int destinationFolder, const CopyStep& step,
        std::vector<FileError>* leftOut)
        : m_owner(owner)
        , m_user(user)
        , m_isMounted(isMountedByProgram(destinationFolder))
        , m_step(step)
        , m_leftOut(leftOut)
    {
    }

    void copy(const Place& source, const Place& destination)
    {
        struct stat info;
        if (fstatat(source.folder, source.name.constData(), &info, AT_SYMLINK_NOFOLLOW) != 0)
            source.fail(Access::Reading);
        if (!S_ISREG(info.st_mode))
            m_copied.add(source.path, info);
        switch (info.st_mode & S_IFMT) {
        case S_IFDIR: copyFolder(source, destination, info); break;
        case S_IFREG: copyFile(source, destination); break;
        case S_IFLNK: copyLink(source, destination, info); break;
        default: copyNode(source, destination, info);
        }
        goOn(destination, 0);
    }

    const CopiedItems& copied() const { return m_copied; }

private:
    void goOn(const Place& destination, qint64 copiedBytes) const
    {
        if (RunningCopies::areStopped() || (m_step && !m_step(copiedBytes)))
            destination.fail(Access::Writing, ECANCELED);
    }

    static void check(const Place& destination, int result)
    {
        if (result != 0)
            destination.fail(Access::Writing);
    }

    /// For what anybody may make where the disk can hold it.
    static void checkHeld(const Place& destination, int result)
    {
        if (result != 0)
            destination.fail(Access::Writing, unheldError(errno));
    }

    void copyNode(const Place& source, const Place& destination, const struct stat& info) const
    {
        const bool isDevice = S_ISCHR(info.st_mode) || S_ISBLK(info.st_mode);
        // On a stick from elsewhere it leads nowhere, but its copy could open a disk to everybody.
        // The number 0 stands for none: containers mark with it what they have deleted.
        if (isDevice && info.st_rdev != 0 && isOnDiskWith(source.folder, ST_NODEV))
            source.fail(Access::Reading, EPERM);
        const int result = mknodat(destination.folder, destination.name.constData(),
            info.st_mode & ~(S_ISUID | S_ISGID), info.st_rdev);
        // Only root may make one, so it is like a file that only root may read.
        if (isDevice && result != 0 && errno == EPERM)
            source.fail(Access::Reading);
        isDevice ? check(destination, result) : checkHeld(destination, result);
        if (m_owner == TreeCopy::Owner::Kept)
            giveRights(destination, info);
    }

    /// Those of a pipe, a socket or a device, which can't be opened for it. A new one lacks some:
    /// in a moved system nobody but root could write into its /dev/null.
    static void giveRights(const Place& node, const struct stat& original)
    {
        constexpr int flags = O_PATH | O_NOFOLLOW | O_CLOEXEC;
        const FileDescriptor made(openat(node.folder, node.name.constData(), flags));
        struct stat info;
        // Whoever owns the folder around it could have put something else in its place.
        if (fstat(made.number(), &info) != 0 || ((info.st_mode ^ original.st_mode) & S_IFMT) != 0)
            return;
        const auto path = "/proc/self/fd/" + QByteArray::number(made.number());
        const bool hasOwner = chown(path.constData(), original.st_uid, original.st_gid) == 0;
        chmod(path.constData(), original.st_mode & (hasOwner ? 07777 : 01777));
    }

    void copyFolder(const Place& source, const Place& destination, const struct stat& info)
    {
        FolderReader from(source.open(O_RDONLY | O_DIRECTORY, Access::Reading), source.path);
        std::vector<QByteArray> children;
        while (const auto name = from.next()) {
            // Of what is still being copied into the folder a hidden part would stay for ever. A
            // move takes all, and notices that it changes.
            if (m_owner == TreeCopy::Owner::Kept || !HiddenItem::isNoted(*name))
                children.push_back(*name);
        }
        // A shared folder passes on its group and often also who may work in it.
        const bool isShared = m_owner == TreeCopy::Owner::Caller
            && isOpenToOthers(from.number(), info.st_mode)
            && hasRules(destination.folder, "system.posix_acl_default");
        // Its own mode, which may forbid writing, comes when all is in it.
        const mode_t firstMode = S_IRWXU | (isShared ? S_IRWXG : 0)
            | (modeAtFirst(from.number(), info.st_mode, destination.folder) & 01777);
        check(destination, mkdirat(destination.folder, destination.name.constData(), firstMode));
        const auto to = destination.open(O_RDONLY | O_DIRECTORY, Access::Writing);
        struct stat made;
        check(destination, fstat(to.number(), &made));
        const mode_t mode = isShared ? made.st_mode : info.st_mode;
        for (const auto& name : children)
            copyChild(source.child(from.number(), name), destination.child(to.number(), name));
        finish(from.number(), destination, to.number(), info,
            (mode & 01777) | (made.st_mode & S_ISGID));
    }

    void copyChild(const Place& source, const Place& destination)
    {
        try {
            copy(source, destination);
        } catch (const FileError& error) {
            // In a new folder only two names meet that its disk takes for the same.
            const auto reason = error.systemError == EEXIST
                ? FileError::fromSystem(Access::Writing, ENOTUNIQ, error.path)
                : error;
            if (!isOnlyOfItem(reason))
                throw reason;
            // What the disk can't hold has to be changed where it is. Nothing stays of the copy.
            const FileError ofOriginal(FileError::Code(reason.code()), reason.systemError,
                reason.path == destination.path ? source.path : reason.path);
            // Where others work, their programs delete some all the time. Nobody misses them.
            const bool isNote = ofOriginal.path == source.path && isLeftToItsComputer(source.path);
            if (isNote && reason.systemError == ENOENT && m_owner == TreeCopy::Owner::Caller)
                return;
            if (!m_leftOut)
                throw ofOriginal;
            m_leftOut->push_back(ofOriginal);
            // A broken disk takes its time for each item.
            goOn(destination, 0);
        }
    }

    void copyFile(const Place& source, const Place& destination)
    {
        // Never blocks, should the file have been swapped for a pipe.
        const auto from = source.open(O_RDONLY | O_NONBLOCK, Access::Reading);
        struct stat info;
        // No more than the size that the system knows can be read. Only with the opening SSHFS
        // learns of a new one.
        if (latestStat(from.number(), "", &info, AT_EMPTY_PATH) != 0)
            source.fail(Access::Reading);
        if (!S_ISREG(info.st_mode))
            source.fail(Access::Reading, EINVAL);
        m_copied.add(source.path, info);
        // Without writing, which the original may forbid, its attributes couldn't be added.
        const mode_t firstMode
            = S_IWUSR | (modeAtFirst(from.number(), info.st_mode, destination.folder) & 0777);
        auto to = destination.open(O_WRONLY | O_CREAT | O_EXCL, Access::Writing, firstMode);
        try {
            // On FAT no file can have more than 4 GB. Who copies a film hears of it now.
            if (lseek(to.number(), info.st_size, SEEK_SET) < 0 && errno == EINVAL)
                destination.fail(Access::Writing, EFBIG);
            lseek(to.number(), 0, SEEK_SET);
            copyContents(source, from.number(), info, destination, to);
        } catch (const FileError& error) {
            // Nobody shall take half of it for the whole.
            if (m_leftOut && isOnlyOfItem(error))
                unlinkat(destination.folder, destination.name.constData(), 0);
            throw;
        }
    }

    void copyContents(const Place& source, int from, const struct stat& info,
        const Place& destination, FileDescriptor& to) const
    {
        // The image of a disk may be far larger than what it holds.
        constexpr int blockSize = 512;
        if (info.st_blocks * blockSize < info.st_size)
            copyAroundHoles(source, from, destination, to);
        copyBytes(source, from, destination, to, std::numeric_limits<qint64>::max());
        finish(from, destination, to.number(), info, info.st_mode & 01777);
        if (m_isMounted && m_owner == TreeCopy::Owner::Kept && isLoss(fsync(to.number())))
            destination.fail(Access::Writing);
        if (!closeWritten(to, destination.folder, destination.name.constData(), m_isMounted))
            destination.fail(Access::Writing);
    }

    /// Copies what stands between holes, which the new file then has, too.
    void copyAroundHoles(
        const Place& source, int from, const Place& destination, const FileDescriptor& to) const
    {
        off_t position = 0;
        const auto goTo = [&](off_t place) {
            lseek(from, place, SEEK_SET);
            lseek(to.number(), place, SEEK_SET);
            if (place > position)
                goOn(destination, place - position);
            position = place;
        };
        while (true) {
            const auto start = lseek(from, position, SEEK_DATA);
            if (start < 0 && errno == ENXIO) {
                const auto length = lseek(from, 0, SEEK_END);
                const bool isLonger = length > position && ftruncate(to.number(), length) == 0;
                return goTo(isLonger ? length : position);
            }
            const auto end = lseek(from, start, SEEK_HOLE);
            if (start < 0 || end <= start)
                return goTo(position);
            goTo(start);
            copyBytes(source, from, destination, to, end - start);
            position = end;
        }
    }

    /// From where both files stand, until that many are copied or the source ends.
    void copyBytes(const Place& source, int from, const Place& destination,
        const FileDescriptor& to, qint64 left) const
    {
        // Within one file system no byte passes through this process. What that can't do, the
        // loop below does, and it also finds the true reason of a failure.
        constexpr qint64 pieceLength = 1 << 24;
        ssize_t count;
        while ((count = copy_file_range(
                    from, nullptr, to.number(), nullptr, std::min(left, pieceLength), 0))
            > 0) {
            left -= count;
            goOn(destination, count);
        }
        if (left == 0)
            return;
        constexpr qint64 bufferSize = 1 << 20;
        const auto buffer = std::make_unique_for_overwrite<char[]>(bufferSize);
        while ((count = read(from, buffer.get(), std::min(left, bufferSize))) > 0) {
            if (!to.write(buffer.get(), size_t(count)))
                destination.fail(Access::Writing);
            left -= count;
            goOn(destination, count);
        }
        if (count < 0)
            source.fail(Access::Reading);
    }

    void copyLink(const Place& source, const Place& destination, const struct stat& info)
    {
        QByteArray target(PATH_MAX, '\0');
        const auto length
            = readlinkat(source.folder, source.name.constData(), target.data(), target.size());
        if (length < 0)
            source.fail(Access::Reading);
        target.truncate(length);
        const auto* name = destination.name.constData();
        const int error = makeLink(destination.folder, name, target.constData(), [&] {
            const std::array times { info.st_atim, info.st_mtim };
            utimensat(destination.folder, name, times.data(), AT_SYMLINK_NOFOLLOW);
            if (m_owner == TreeCopy::Owner::Kept)
                fchownat(destination.folder, name, info.st_uid, info.st_gid, AT_SYMLINK_NOFOLLOW);
        });
        if (error != 0)
            destination.fail(Access::Writing, error);
    }

    void finish(int from, const Place& destination, int to, const struct stat& info,
        mode_t modeForCaller) const
    {
        const bool isMove = m_owner == TreeCopy::Owner::Kept;
        // Before the attributes: a program loses its capabilities with its owner.
        const bool hasOwner = isMove && setOwner(to, info.st_uid, info.st_gid);
        // Whoever had the original keeps no way into what belongs to somebody else now. Like any
        // new item it has only the rights that its folder or the user's mask allow.
        const bool isTakenOver = !hasOwner && info.st_uid != m_user;
        struct stat made;
        check(destination, fstat(to, &made));
        const mode_t allowed = isTakenOver ? made.st_mode | ~0777U : ~0U;
        copyExtendedAttributes(
            from, to, isTakenOver ? SystemAttributes::LeftOut : SystemAttributes::Copied);
        const std::array times { info.st_atim, info.st_mtim };
        futimens(to, times.data());
        const bool keepsRights = !losesRights(from, info, to) && hasOwner;
        mode_t mode = isMove ? info.st_mode & (keepsRights ? 07777 : 01777)
                             : forWorkingOn(from, modeForCaller);
        // Not every disk keeps such a list.
        const mode_t ownMode = modeWithoutRules(from, mode);
        if (ownMode != mode && !hasRules(to, "system.posix_acl_access"))
            mode = ownMode;
        if (!setMode(to, int(mode & allowed)))
            destination.fail(Access::Writing);
    }

    const TreeCopy::Owner m_owner;
    const uint m_user;
    const bool m_isMounted;
    const CopyStep& m_step;
    std::vector<FileError>* const m_leftOut;
    CopiedItems m_copied;
};

QByteArray nameOf(const QByteArray& path) { return path.mid(path.lastIndexOf('/') + 1); }

FileDescriptor openParent(const QByteArray& path)
{
    const auto slash = path.lastIndexOf('/');
    const auto parent = slash < 0 ? QByteArray(".") : path.left(slash + 1);
    return FileDescriptor(open(parent.constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

bool isMissing(const Place& place)
{
    struct stat info;
    return fstatat(place.folder, place.name.constData(), &info, AT_SYMLINK_NOFOLLOW) != 0
        && errno == ENOENT;
}

/// Has somebody deleted the original, opened before, during the copy that failed with this error?
bool isDeleted(
    const Place& original, const FileDescriptor& opened, const std::exception_ptr& failure)
{
    // A folder goes after all that is in it.
    const auto error = errorAs<FileError>(failure);
    const auto longestWait = error && error->systemError == ENOENT ? 1s : 0s;
    const bool isGone = waitUntil(
        longestWait, [&] { return isMissing(original); }, 50ms);
    // With another name or in the trash it is still whole.
    struct stat info;
    return isGone && (fstat(opened.number(), &info) != 0 || info.st_nlink == 0);
}

/// Waits until the disk has the names in this folder, of which one is free.
bool areNamesOnDisk(int folder, const char* freeName)
{
    const FileDescriptor names(openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (names && isLoss(fsync(names.number())))
        return false;
    // Such programs aren't asked to write all of it down.
    if (!isMountedByProgram(folder))
        return true;
    // With a new file the disk gets what has happened before.
    const FileDescriptor file(
        openat(folder, freeName, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    const bool isThere = !isLoss(file ? fsync(file.number()) : -1);
    const int systemError = errno;
    if (file)
        unlinkat(folder, freeName, 0);
    errno = systemError;
    return isThere;
}

/// Gives the complete copy its name.
void putInPlace(const Place& copy, const Place& place, TreeCopy::Owner owner)
{
    const auto* hiddenName = copy.name.constData();
    const auto* name = place.name.constData();
    if (!renameExclusively(place.folder, hiddenName, place.folder, name))
        place.fail(Access::Writing);
    if (owner != TreeCopy::Owner::Kept)
        return;
    // Its name has to be on the disk, too: the next start removes what has the hidden one.
    if (!areNamesOnDisk(place.folder, hiddenName)) {
        const int systemError = errno;
        renameat(place.folder, name, place.folder, hiddenName);
        place.fail(Access::Writing, systemError);
    }
}

}

CopiedItems TreeCopy::run(const QString& source, const QString& destination, Owner owner,
    const CopyStep& step, std::vector<FileError>* leftOut, uint user)
{
    const RunningCopies::Entry running;
    const auto originalPath = pathBytes(source);
    const auto originalFolder = openParent(originalPath);
    const Place original { originalFolder.number(), nameOf(originalPath), source };
    if (!originalFolder)
        original.fail(Access::Reading);
    const auto path = pathBytes(destination);
    const auto folder = openParent(path);
    const Place place { folder.number(), nameOf(path), destination };
    if (!folder)
        place.fail(Access::Writing);
    const auto folderPath = behindLinks(QFileInfo(destination).path());
    struct stat existing;
    if (fstatat(folder.number(), place.name.constData(), &existing, AT_SYMLINK_NOFOLLOW) == 0)
        place.fail(Access::Writing, EEXIST);
    // Rather than when all is copied.
    if (errno == ENAMETOOLONG)
        place.fail(Access::Writing);

    const FileDescriptor openedOriginal(openat(
        originalFolder.number(), original.name.constData(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    const HiddenItem incomplete(folder.number(), place.name);
    const Place temporary { folder.number(), incomplete.name(), destination };
    try {
        Copier copier(owner, user, folder.number(), step, leftOut);
        copier.copy(original, temporary);
        if (owner == Owner::Kept) {
            // It may take minutes, in which people go on working.
            waitForDisk(temporary.folder, temporary.name, temporary.path);
            if (!isMissing(original))
                copier.copied().requireUnchanged(original.folder, original.name, original.path);
        }
        // The folder may lie in the trash by now, where nobody looks for what was copied or moved.
        if (!Files::isTaken(folderPath) && errno == ENOENT)
            throw FileError::fromSystem(Access::Writing, ENOENT, folderPath);
        putInPlace(temporary, place, owner);
        return copier.copied();
    } catch (...) {
        if (isDeleted(original, openedOriginal, std::current_exception())) {
            // Nothing else may be left of it.
            Log::warning(
                "[Files] Kept what was copied of ", placeOf(source), ", which was deleted");
            incomplete.show(destination);
            throw;
        }
        incomplete.remove();
        if (RunningCopies::areStopped())
            Log::warning("[Files] Stopped and removed the copy of ", placeOf(source), " to ",
                placeOf(destination));
        // All of it has stayed, which the name of one file in it doesn't tell: that may be a log,
        // or a download that has just got its final name.
        const auto error = errorAs<FileError>(std::current_exception());
        const bool isChanged = error
            && (error->systemError == EINPROGRESS
                || error->code() == FileError::NoSuchFileForReading);
        if (owner == Owner::Kept && isChanged && error->path != source) {
            Log::warning("[Files] Changed on its way: ", placeOf(error->path));
            throw FileError::fromSystem(Access::Writing, EINPROGRESS, source);
        }
        throw;
    }
}

void TreeCopy::refuseWayIntoItself(const QString& source, const QString& destination)
{
    // It would never end. No file answers a change with EDEADLK, so the user reads a sentence of
    // its own.
    const auto attributes = Files::attributes(source);
    if (!attributes || attributes->type != FileAttributes::Type::Folder)
        return;
    if (isInside(QFileInfo(destination).path(), source))
        throw FileError::fromSystem(Access::Writing, EDEADLK, source);
}
