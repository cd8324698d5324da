#include "Platform/Base/Files/TreeRemoval.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/Places.h"

#include <cerrno>
#include <fcntl.h>
#include <QFileInfo>
#include <sys/stat.h>
#include <unistd.h>

namespace {

using Access = FileError::Access;

/// Before anything of it goes: whoever is asked for more rights may say no.
void refuseHalfRemoval(const QString& path, const TreeRemoval::Step& step)
{
    try {
        TreeRemoval::requireRights(path, step);
    } catch (const FileError& error) {
        const int reason = error.systemError;
        // Of the rest the removal itself knows what it means. Others may be deleting, too.
        if (reason == EACCES || reason == EPERM || reason == ECANCELED)
            throw;
    }
}

}

int TreeRemoval::remove(int folder, const QByteArray& name, const Step& step, QByteArray* inner)
{
    if (!step())
        return ECANCELED;
    if (unlinkat(folder, name.constData(), 0) == 0)
        return 0;
    if (errno != EISDIR)
        return errno;
    // Servers that the file manager has opened show in place of a link the folder behind it. Only
    // the link goes then, while a folder of its own has to be empty.
    if (unlinkat(folder, name.constData(), AT_REMOVEDIR) == 0)
        return 0;
    if (errno == EACCES || errno == EPERM || errno == EROFS || errno == EBUSY)
        return errno;
    try {
        constexpr int flags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
        FolderReader contents(FileDescriptor(openat(folder, name.constData(), flags)), {});
        while (const auto item = contents.next()) {
            const int error = remove(contents.number(), *item, step, inner);
            // Others may be deleting, too.
            if (error == 0 || error == ENOENT)
                continue;
            if (inner)
                inner->prepend('/' + *item);
            return error;
        }
    } catch (const FileError& error) {
        return error.systemError;
    }
    if (unlinkat(folder, name.constData(), AT_REMOVEDIR) == 0)
        return 0;
    // Somebody has just put something in.
    return errno == ENOTEMPTY || errno == EEXIST ? ESTALE : errno;
}

void TreeRemoval::run(const QString& path, const Step& step)
{
    if (!Files::isTaken(path))
        throw FileError::fromSystem(Access::Writing, errno, path);
    const auto item = pathBytes(withoutLastSlash(path));
    // The system refuses these folders, too, but only when all that was in them has gone.
    const auto name = item.mid(item.lastIndexOf('/') + 1);
    if (name == "." || name == "..")
        throw FileError::fromSystem(Access::Writing, EISDIR, path);
    // Kept open: while the rest looks at many files, others could put a link in the folder's place.
    const auto parent = item.left(item.size() - name.size());
    const FileDescriptor folder(
        open(parent.isEmpty() ? "." : parent.constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!folder)
        throw FileError::fromSystem(Access::Writing, errno, path);
    Places().refuseRemoval(path);
    refuseHalfRemoval(pathText(item), step);
    QByteArray inner;
    const int error = remove(folder.number(), name, step, &inner);
    if (error != 0 && error != ENOENT)
        throw FileError::fromSystem(Access::Writing, error, pathText(item + inner));
}

void TreeRemoval::requireRights(const QString& path, const Step& step)
{
    const auto fail
        = [&](int systemError) { throw FileError::fromSystem(Access::Writing, systemError, path); };
    if (!step())
        fail(ECANCELED);
    const auto parent = QFileInfo(path).path();
    if (access(pathBytes(parent).constData(), W_OK | X_OK) != 0)
        fail(errno);
    const auto item = Files::attributes(path);
    const auto folder = Files::attributes(parent);
    const auto user = geteuid();
    const bool isOthers = item && folder && (folder->permissions & S_ISVTX) != 0 && user != 0
        && item->owner != user && folder->owner != user;
    // From a locked folder nothing can be taken, though all that is in its own folders can.
    if (isOthers || (item && item->isLocked) || (folder && folder->isLocked))
        fail(EPERM);
    if (item && item->isMountPoint)
        fail(EBUSY);
    if (item && item->type == FileAttributes::Type::Folder) {
        for (const auto& name : Files::list(path))
            requireRights(path + '/' + name, step);
    }
}
