#include "Platform/Base/Files/TreeCopy.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderReader.h"

#include <array>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <QFile>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <vector>

namespace {

using Access = FileError::Access;

/// A name in an open folder, with the whole path for messages.
struct Place {
    int folder;
    QByteArray name;
    QString path;

    Place child(int openFolder, const QByteArray& childName) const
    {
        return { openFolder, childName, path + '/' + QFile::decodeName(childName) };
    }
    [[noreturn]] void fail(Access access, int systemError = errno) const
    {
        throw FileError::fromSystem(access, systemError, path);
    }
    FileDescriptor open(int flags, Access access, mode_t mode = 0) const
    {
        FileDescriptor file(openat(folder, name.constData(), flags | O_NOFOLLOW | O_CLOEXEC, mode));
        if (!file)
            fail(access);
        return file;
    }
};

/// Not every file system keeps them; then the copy is complete without.
void copyExtendedAttributes(int source, int destination)
{
    std::array<char, 64 * 1024> list;
    const auto length = flistxattr(source, list.data(), list.size());
    for (const char* name = list.data(); name < list.data() + length; name += qstrlen(name) + 1) {
        std::array<char, 64 * 1024> value;
        const auto size = fgetxattr(source, name, value.data(), value.size());
        if (size >= 0)
            fsetxattr(destination, name, value.data(), size, 0);
    }
}

class Copier {
public:
    Copier(TreeCopy::Owner owner)
        : m_owner(owner)
    {
    }

    bool hasBegun() const { return m_hasBegun; }

    void copy(const Place& source, const Place& destination)
    {
        struct stat info;
        if (fstatat(source.folder, source.name.constData(), &info, AT_SYMLINK_NOFOLLOW) != 0)
            source.fail(Access::Reading);
        switch (info.st_mode & S_IFMT) {
        case S_IFDIR: copyFolder(source, destination, info); break;
        case S_IFREG: copyFile(source, destination); break;
        case S_IFLNK: copyLink(source, destination, info); break;
        default:
            begin(destination,
                mknodat(destination.folder, destination.name.constData(),
                    info.st_mode & ~(S_ISUID | S_ISGID), info.st_rdev));
        }
    }

private:
    void begin(const Place& destination, int result)
    {
        if (result < 0)
            destination.fail(Access::Writing);
        m_hasBegun = true;
    }

    void copyFolder(const Place& source, const Place& destination, const struct stat& info)
    {
        FolderReader from(source.open(O_RDONLY | O_DIRECTORY, Access::Reading), source.path);
        std::vector<QByteArray> children;
        while (const auto name = from.next())
            children.push_back(*name);
        // Its own mode, which may forbid writing, comes when all is in it.
        begin(destination, mkdirat(destination.folder, destination.name.constData(), 0700));
        const auto to = destination.open(O_RDONLY | O_DIRECTORY, Access::Writing);
        for (const auto& name : children)
            copy(source.child(from.number(), name), destination.child(to.number(), name));
        finish(from.number(), to.number(), info, destination);
    }

    void copyFile(const Place& source, const Place& destination)
    {
        // Never blocks, should the file have been swapped for a pipe.
        const auto from = source.open(O_RDONLY | O_NONBLOCK, Access::Reading);
        struct stat info;
        if (fstat(from.number(), &info) != 0)
            source.fail(Access::Reading);
        if (!S_ISREG(info.st_mode))
            source.fail(Access::Reading, EINVAL);
        const auto to = destination.open(O_WRONLY | O_CREAT | O_EXCL, Access::Writing, 0600);
        m_hasBegun = true;
        copyContents(source, from.number(), destination, to);
        finish(from.number(), to.number(), info, destination);
    }

    static void copyContents(
        const Place& source, int from, const Place& destination, const FileDescriptor& to)
    {
        // Within one file system no byte passes through this process. What that can't do, the
        // loop below does, and it also finds the true reason of a failure.
        while (copy_file_range(from, nullptr, to.number(), nullptr, 1 << 30, 0) > 0) { }
        std::vector<char> buffer(1 << 20);
        while (true) {
            const auto count = read(from, buffer.data(), buffer.size());
            if (count == 0)
                return;
            if (count < 0)
                source.fail(Access::Reading);
            if (!to.write(buffer.data(), size_t(count)))
                destination.fail(Access::Writing);
        }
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
        begin(destination, symlinkat(target.constData(), destination.folder, name));
        const std::array times { info.st_atim, info.st_mtim };
        utimensat(destination.folder, name, times.data(), AT_SYMLINK_NOFOLLOW);
        if (m_owner == TreeCopy::Owner::Kept)
            fchownat(destination.folder, name, info.st_uid, info.st_gid, AT_SYMLINK_NOFOLLOW);
    }

    void finish(int from, int to, const struct stat& info, const Place& destination)
    {
        copyExtendedAttributes(from, to);
        // A program that runs with its owner's rights must not get a new owner with them.
        const bool keepsOwner
            = m_owner == TreeCopy::Owner::Kept && fchown(to, info.st_uid, info.st_gid) == 0;
        if (fchmod(to, info.st_mode & (keepsOwner ? 07777 : 01777)) != 0)
            destination.fail(Access::Writing);
        const std::array times { info.st_atim, info.st_mtim };
        futimens(to, times.data());
    }

    const TreeCopy::Owner m_owner;
    bool m_hasBegun = false;
};

}

void TreeCopy::run(const QString& source, const QString& destination, Owner owner)
{
    Copier copier(owner);
    const auto encoded = QFile::encodeName(destination);
    try {
        copier.copy(
            { AT_FDCWD, QFile::encodeName(source), source }, { AT_FDCWD, encoded, destination });
    } catch (...) {
        if (copier.hasBegun()) {
            std::error_code ignored;
            std::filesystem::remove_all(encoded.constData(), ignored);
        }
        throw;
    }
}
