/*
 * Turns an errno and the path it concerns into an error with a Cocoa code, and that error into a
 * Chinese sentence for the user. The code is chosen once, when the error is made from the system's
 * number, and the number is kept beside it. The sentence goes by the code first; the number
 * decides between finer reasons where the code is one of the two unknown ones. Several numbers,
 * such as ENOLINK or EALREADY, have a message here that differs from the system's own meaning.
 */
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/PortableName.h"
#include "Platform/Base/Localized.h"

#include <cerrno>
#include <cstring>
#include <QFileInfo>

namespace {

// The access decides for missing rights, missing items and the default. The other numbers give a
// writing code even when something was read.
FileError::Code codeFor(FileError::Access access, int systemError)
{
    const bool isReading = access == FileError::Access::Reading;
    switch (systemError) {
    case EACCES:
    case EPERM: return isReading ? FileError::ReadNoPermission : FileError::WriteNoPermission;
    case ENOENT:
        return isReading ? FileError::NoSuchFileForReading : FileError::NoSuchFileForWriting;
    case EEXIST:
    case ENOTEMPTY: return FileError::WriteFileExists;
    case ENOSPC:
    case EDQUOT: return FileError::WriteOutOfSpace;
    case EROFS: return FileError::WriteVolumeReadOnly;
    default: return isReading ? FileError::ReadUnknown : FileError::WriteUnknown;
    }
}

// Covers local devices, such as with ENODEV, as well as network disks, such as with EHOSTDOWN.
// ESTALE is left out because a write can also get it for an item that was changed meanwhile;
// isFailureOfDisk adds it for reading.
bool isDiskGone(int systemError)
{
    return systemError == EIO || systemError == ENOTCONN || systemError == ECONNABORTED
        || systemError == ENODEV || systemError == ENXIO || systemError == ETIMEDOUT
        || systemError == EHOSTDOWN;
}

/// For errors without a code of their own.
QString whyNotWritten(int systemError, const QString& name)
{
    if (isDiskGone(systemError))
        return localized("磁盘没有响应，无法写入「%@」。它可能已断开或损坏。", name);
    // EINVAL has many causes, so the name must bear this one out. With an ordinary name it ends in
    // the default below, in the system's own words.
    if (systemError == EINVAL && isNameForLinuxOnly(name)) {
        return localized(
            "目标磁盘不能存放名为「%@」的项目。名称中不能有制表符、换行符或 %@ 这些字符，"
            "末尾不能是句点或空格，也不能是 aux、con、nul 等设备名。",
            name, lettersForLinuxOnly);
    }
    // Has to come before the switch, whose EILSEQ case can't tell the user what is wrong with the
    // name.
    if ((systemError == EINVAL || systemError == EILSEQ) && !textBytes(name).isValidUtf8())
        return localized("「%@」的名称不是 UTF-8 编码，目标磁盘不能存放。请先重命名。", name);
    switch (systemError) {
    case EILSEQ: return localized("目标磁盘不能存放「%@」。", name);
    case EOPNOTSUPP: return localized("目标磁盘不能存放「%@」这样的链接或特殊文件。", name);
    case ENAMETOOLONG: return localized("「%@」的名称太长，目标磁盘不能存放。请先把它改短。", name);
    case ENOTUNIQ:
        return localized(
            "目标磁盘会把「%@」和同一文件夹中的另一个名称当作相同的，它们可能只有大小写"
            "不同。请先重命名其中一个。",
            name);
    case EFBIG: return localized("「%@」太大，目标磁盘不能存放。", name);
    case ESTALE: return localized("「%@」刚刚被更改，操作没有完成。请再试一次。", name);
    case EINPROGRESS:
        return localized(
            "「%@」在移动途中被更改，所以留在了原处。请先关闭正在使用它的程序，再试一次。", name);
    case EALREADY:
        return localized("「%@」已经在移动了。如果您已取消移动，它还在等待磁盘响应。", name);
    case ENOTRECOVERABLE:
        return localized("「%@」已经完整地放到新位置，但原位置的没有全部删除。", name);
    case ENOLINK:
        return localized(
            "「%@」是别人创建的链接，不能以管理员身份经过它操作。请直接使用它指向的项目。", name);
    case ENOMEDIUM:
        return localized("「%@」所在的磁盘不允许创建回收站，所以无法移到回收站。", name);
    case EDEADLK: return localized("不能把「%@」放进它自己里面。", name);
    case EBUSY:
        return localized(
            "「%@」是个人文件夹或磁盘，或者包含它们，所以不能删除、剪切或移动。", name);
    default: return localized("无法写入「%@」：%@", name, strerror(systemError));
    }
}

}

FileError FileError::fromSystem(Access access, int systemError, const QString& path)
{
    const auto folder = QFileInfo(path).path();
    // What is new has nothing to be missing but its folder.
    const bool isFolderMissing
        = access == Access::Writing && systemError == ENOENT && !Files::isFolder(folder);
    // When /a is missing, writing /a/b.txt gives an error about /a; when /a is a folder, the error
    // names /a/b.txt.
    return FileError(codeFor(access, systemError), systemError, isFolderMissing ? folder : path);
}

FileError::FileError(Code code, int systemError, const QString& path)
    : AppError("NSCocoaErrorDomain", code)
    , systemError(systemError)
    , path(path)
{
}

bool FileError::isFailureOfDisk() const
{
    // What was moved or exchanged while it was written to has this number, too.
    return isDiskGone(systemError) || (systemError == ESTALE && code() == ReadUnknown);
}

// Goes by the number alone, whatever the access was. EACCES counts as well, so a true answer
// doesn't prove that nothing lies at the path.
bool FileError::isMissingItem() const
{
    return systemError == ENOENT || systemError == ENOTDIR || systemError == EACCES
        || systemError == ELOOP;
}

QString FileError::text() const
{
    // A path that ends with a slash, such as / or /mnt/, has an empty file name and is shown
    // whole.
    const auto fileName = QFileInfo(path).fileName();
    // Of “~/Music” the folder is there: what isn't is one named “~”.
    const auto name = fileName.isEmpty() || path.startsWith("~/") ? path : fileName;
    // Without a default, a compiler can warn about a code that has no sentence yet; such a code
    // would give an empty text.
    switch (static_cast<Code>(code())) {
    case NoSuchFileForWriting:
    case NoSuchFileForReading: return localized("「%@」不存在。", name);
    case ReadNoPermission: return localized("没有读取「%@」的权限。", name);
    case WriteNoPermission: return localized("没有修改「%@」的权限。", name);
    case WriteFileExists: return localized("「%@」已经存在。", name);
    case WriteOutOfSpace: return localized("磁盘空间不足，无法写入「%@」。", name);
    case WriteVolumeReadOnly: return localized("磁盘是只读的，不能写入、移走或删除「%@」。", name);
    case ReadUnknown:
        // So the folders of servers that GNOME connects answer.
        if (systemError == ENOSYS)
            return localized("「%@」是链接，但服务器没有告知它指向哪里。", name);
        return isFailureOfDisk()
            ? localized("磁盘没有响应，无法读取「%@」。它可能已断开或损坏。", name)
            : localized("无法读取「%@」：%@", name, strerror(systemError));
    case WriteUnknown: return whyNotWritten(systemError, name);
    }
    return {};
}
