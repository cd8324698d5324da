#include "Platform/Base/Files/Trash.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Extension.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/Places.h"
#include "Platform/Base/Files/StandardFolders.h"

#include <cerrno>
#include <functional>
#include <QDateTime>
#include <QFileInfo>
#include <sys/stat.h>
#include <unistd.h>

namespace {

[[noreturn]] void fail(int systemError, const QString& path)
{
    throw FileError::fromSystem(FileError::Access::Writing, systemError, path);
}

/// The folder with `files` and `info`.
struct TrashFolder {
    QString path;
    /// What old places are relative to; empty when they are written from the root.
    QString top;
};

quint64 deviceOf(const QString& folder) { return Files::requiredAttributes(folder).device; }

/// The folder where the file system is mounted that holds this one.
QString topOf(QString folder)
{
    const auto device = deviceOf(folder);
    while (folder != "/") {
        const auto parent = QFileInfo(folder).path();
        if (deviceOf(parent) != device)
            break;
        folder = parent;
    }
    return folder;
}

/// Makes a folder that only this user can open; false when that isn't allowed.
bool makeOwnFolder(const QString& path)
{
    try {
        Files::makeFolder(path, 0700);
    } catch (const FileError& error) {
        if (error.code() == FileError::WriteOutOfSpace)
            throw;
        return false;
    }
    const auto folder = Files::attributes(path);
    return folder && folder->type == FileAttributes::Type::Folder && folder->owner == ::geteuid();
}

/// On a stick of somebody else's, links in it could lead to any folder of the user's.
bool isUsable(const QString& trash)
{
    return makeOwnFolder(trash) && makeOwnFolder(trash + "/files")
        && makeOwnFolder(trash + "/info");
}

std::optional<QString> trashOfDisk(const QString& top)
{
    const auto user = QString::number(::geteuid());
    const auto shared = joinedPath(top, ".Trash");
    const auto attributes = Files::attributes(shared);
    const bool isShared = attributes && attributes->type == FileAttributes::Type::Folder
        && (attributes->permissions & S_ISVTX);
    if (isShared && isUsable(shared + '/' + user))
        return shared + '/' + user;
    const auto own = joinedPath(top, ".Trash-" + user);
    return isUsable(own) ? std::optional(own) : std::nullopt;
}

TrashFolder trashFor(const QString& folder, const QString& path)
{
    const auto ofUser = standardFolder(StandardFolder::Trash);
    Files::makeFolder(ofUser, 0700);
    if (deviceOf(behindLinks(ofUser)) == deviceOf(folder))
        return { .path = ofUser, .top = {} };
    const auto top = topOf(folder);
    const auto ofDisk = trashOfDisk(top);
    // On many disks people may write into their own folder only.
    if (!ofDisk)
        fail(::access(pathBytes(folder).constData(), W_OK) != 0 ? errno : ENOMEDIUM, path);
    return { .path = *ofDisk, .top = top };
}

/// With a number from the second on, and short enough for the name of its info file.
QString numberedName(const QString& name, int number)
{
    constexpr qsizetype longest = 240;
    const auto end = extensionStart(name);
    const auto extension = name.mid(end);
    const auto addition = number == 1 ? extension : ' ' + QString::number(number) + extension;
    auto base = name.left(end);
    while (!base.isEmpty() && pathBytes(base + addition).size() > longest)
        base.chop(base.back().isLowSurrogate() ? 2 : 1);
    return base + addition;
}

QByteArray infoOf(const QString& oldPlace)
{
    return "[Trash Info]\nPath=" + pathBytes(oldPlace).toPercentEncoding("/")
        + "\nDeletionDate=" + QDateTime::currentDateTime().toString(Qt::ISODate).toLatin1() + '\n';
}

/// The number behind the last of those that are taken, when these have no gap. Thousands of files
/// may have one name, such as "Thumbs.db", so not every number is looked at.
int freeNumber(const std::function<bool(int number)>& isTaken)
{
    int taken = 0;
    int free = 1;
    while (isTaken(free)) {
        taken = free;
        free *= 2;
    }
    while (free - taken > 1) {
        const int middle = taken + (free - taken) / 2;
        (isTaken(middle) ? taken : free) = middle;
    }
    return free;
}

/// The info file reserves the name; of a failed move nothing stays.
QString moveInto(const TrashFolder& trash, const QString& path, const QByteArray& info)
{
    const auto files = trash.path + "/files/";
    Files::makeFolder(files, 0700);
    Files::makeFolder(trash.path + "/info", 0700);
    const auto name = QFileInfo(path).fileName();
    const auto infoFileOf
        = [&](const QString& newName) { return trash.path + "/info/" + newName + ".trashinfo"; };
    const auto isTaken = [&](int number) {
        const auto newName = numberedName(name, number);
        return Files::isTaken(files + newName) || Files::isTaken(infoFileOf(newName));
    };
    while (true) {
        const auto newName = numberedName(name, freeNumber(isTaken));
        const auto infoFile = infoFileOf(newName);
        try {
            Files::createFile(infoFile, info, 0600);
        } catch (const FileError& error) {
            // Somebody else was faster.
            if (error.systemError == EEXIST)
                continue;
            // People know nothing of the info file, and want the item to leave a locked stick.
            throw FileError(FileError::Code(error.code()), error.systemError,
                error.systemError == EROFS ? path : trash.path);
        }
        try {
            Files::move(path, files + newName);
            return files + newName;
        } catch (const FileError& error) {
            // Of a complete copy whose original can't go it tells the old place.
            if (error.systemError != ENOTRECOVERABLE)
                Files::remove(infoFile);
            if (error.systemError != EEXIST)
                throw;
        }
    }
}

}

QString Trash::take(const QString& path)
{
    Files::requiredAttributes(path);
    Places().refuseMove(path);
    // The item itself may be a link, the way to it has none.
    auto item = withoutLastSlash(absolutePath(path));
    const auto name = item.section('/', -1);
    // A list of all names in a folder has both, and the folder itself would go.
    if (name == "." || name == "..")
        fail(EISDIR, path);
    const auto folder = behindLinks(QFileInfo(item).path());
    item = joinedPath(folder, name);

    const auto trash = trashFor(folder, path);
    const auto oldPlace
        = trash.top.isEmpty() ? item : item.sliced(joinedPath(trash.top, "").size());
    return moveInto(trash, item, infoOf(oldPlace));
}

void Trash::putBack(const QString& trashed, const QString& place)
{
    Files::move(trashed, place);
    const auto trash = trashed.section('/', 0, -3);
    Files::remove(trash + "/info/" + trashed.section('/', -1) + ".trashinfo");
}
