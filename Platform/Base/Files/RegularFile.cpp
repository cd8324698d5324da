/*
 * Opens a file, makes sure that it is a regular one, and reads it in pieces through the same
 * descriptor. The functions that return contents collect the pieces of readRegularFile(), and
 * failures reach the caller as a FileError with the system's error number.
 */
#include "Platform/Base/Files/RegularFile.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"

#include <array>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <vector>

namespace {

[[noreturn]] void fail(const QString& path, int systemError)
{
    throw FileError::fromSystem(FileError::Access::Reading, systemError, path);
}

}

FileDescriptor openRegularFile(const QString& path, LastLink lastLink)
{
    // Without O_NONBLOCK, opening a named pipe waits for its writer.
    const int flags = lastLink == LastLink::Refuse ? O_NOFOLLOW : 0;
    FileDescriptor file(
        open(pathBytes(path).constData(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | flags));
    struct stat info;
    if (!file || fstat(file.number(), &info) != 0)
        fail(path, errno);
    // Asked of the open descriptor and not of the path, where another item could have appeared in
    // the meantime.
    if (!S_ISREG(info.st_mode))
        fail(path, S_ISDIR(info.st_mode) ? EISDIR : EINVAL);
    return file;
}

qint64 readableSize(const FileDescriptor& file, const TimeLimit& time)
{
    struct stat info;
    if (fstat(file.number(), &info) != 0)
        return -1;
    std::array<char, 1 << 16> piece;
    qint64 size = info.st_size;
    ssize_t count;
    // pread() leaves the position of the descriptor alone, so the caller can still read from the
    // beginning. With a told size of 0 and 70000 bytes in truth, it gets 65536, then 4464, then 0.
    while ((count = pread(file.number(), piece.data(), piece.size(), size)) > 0) {
        time.check();
        size += count;
    }
    // Not every disk lets itself be asked for what lies behind the end.
    const bool isToldSize = size > 0 && size == info.st_size;
    return count < 0 && !isToldSize ? -1 : size;
}

void readRegularFile(
    const QString& path, const std::function<void(QByteArrayView)>& take, LastLink lastLink)
{
    const auto file = openRegularFile(path, lastLink);
    std::vector<char> piece(1 << 18);
    ssize_t count;
    // The next round overwrites the buffer, so `take` has to copy what it wants to keep.
    while ((count = read(file.number(), piece.data(), piece.size())) > 0)
        take({ piece.data(), count });
    if (count < 0)
        fail(path, errno);
}

QByteArray regularFileContents(const QString& path, qint64 largest)
{
    QByteArray contents;
    readRegularFile(path, [&](QByteArrayView piece) {
        // Checked before appending, so the contents never grow beyond the limit; a file of exactly
        // that size passes.
        if (contents.size() + piece.size() > largest)
            fail(path, EFBIG);
        contents.append(piece);
    });
    return contents;
}

std::optional<QByteArray> contentsIfThere(const QString& path, LastLink lastLink)
{
    try {
        QByteArray contents;
        readRegularFile(
            path, [&](QByteArrayView piece) { contents.append(piece); }, lastLink);
        return contents;
    } catch (const FileError& error) {
        // A missing folder on the way, or a followed link that leads nowhere, also counts as
        // missing.
        if (error.systemError == ENOENT)
            return std::nullopt;
        throw;
    }
}
