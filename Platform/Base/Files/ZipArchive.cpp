/*
 * Packs folders into zip archives and reads chosen files out of them. For packing, the tree is
 * first collected into a flat list, each folder before its contents; a writer then turns each item
 * into an entry of a replacement file, which takes the archive's place only after the last entry.
 * One setting runs through all steps and decides whether an unreadable file is logged and skipped
 * or ends the work. Reading goes through the archive once and returns what fits into a byte limit.
 */
#include "Platform/Base/Files/ZipArchive.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/AnsweringDisk.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Log.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>
#include <QFileInfo>
#include <sys/stat.h>
#include <unzip.h>
#include <zip.h>

namespace {

enum class Unreadable { Skipped, Refused };

struct Item {
    QString path;
    QString name;
    FileAttributes attributes;
};

/// Runs the work; a file that can't be read is no failure when such files are skipped.
template <class Work> void reading(Unreadable unreadable, Work&& work)
{
    try {
        work();
    } catch (const FileError& error) {
        if (unreadable == Unreadable::Refused)
            throw;
        Log::warning("[ZipArchive] Left out: ", error);
    }
}

void collect(
    QList<Item>& items, const QString& folder, const QString& prefix, Unreadable unreadable)
{
    QStringList names;
    // When the listing fails and is skipped, the names stay empty and the folder remains as an
    // empty entry.
    reading(unreadable, [&] { names = Files::list(folder); });
    for (const auto& name : names) {
        const auto path = folder + '/' + name;
        const auto attributes = Files::attributes(path);
        if (!attributes)
            continue;
        const bool isFolder = attributes->type == FileAttributes::Type::Folder;
        // The slash at the end marks a folder in a zip. Inside "Notes/", a folder "old" becomes
        // "Notes/old/", and the same text is the prefix of its contents.
        items.append({ path, prefix + name + (isFolder ? "/" : ""), *attributes });
        if (isFolder)
            collect(items, path, prefix + name + '/', unreadable);
    }
}

/// An archive on its way to its place.
class ZipWriter {
public:
    // The zip library opens files by path, so it gets the replacement's open descriptor as a path
    // under /proc. The replacement must therefore be declared before the zip handle.
    explicit ZipWriter(const QString& path)
        : m_path(path)
        , m_replacement(path)
        , m_zip(zipOpen64(("/proc/self/fd/" + std::to_string(m_replacement.descriptor())).c_str(),
              APPEND_STATUS_CREATE))
    {
        if (!m_zip)
            fail();
    }
    ~ZipWriter()
    {
        // Only reached with a handle when the work broke off before finish(). This frees the
        // library's state while the replacement's descriptor still exists.
        if (m_zip)
            zipClose(m_zip, nullptr);
    }
    ZipWriter(const ZipWriter&) = delete;
    ZipWriter& operator=(const ZipWriter&) = delete;

    void addFolder(const Item& item)
    {
        constexpr uint folderAttribute = 0x10;
        open(item, S_IFDIR, folderAttribute);
        close();
    }

    void addLink(const Item& item)
    {
        open(item, S_IFLNK);
        write(Files::linkDestination(item.path).toUtf8());
        close();
    }

    void addFile(const Item& item, Unreadable unreadable)
    {
        bool isOpen = false;
        // The entry is begun with the first piece, so a file that can't be opened leaves no empty
        // entry behind.
        const auto openOnce = [&] {
            if (!std::exchange(isOpen, true))
                open(item, S_IFREG);
        };
        // Reading and writing both fail with a FileError, but only reading may be skipped. A
        // failed write is kept here, past the handler that would log it as an unreadable file, and
        // thrown again afterwards. The remaining pieces are ignored.
        std::exception_ptr writingError;
        reading(unreadable, [&] {
            readRegularFile(
                item.path,
                [&](QByteArrayView piece) {
                    if (writingError)
                        return;
                    try {
                        openOnce();
                        write(piece);
                    } catch (const FileError&) {
                        writingError = std::current_exception();
                    }
                },
                LastLink::Refuse);
            // An empty file may deliver no piece, yet needs its entry.
            if (!writingError)
                openOnce();
        });
        if (writingError)
            std::rethrow_exception(writingError);
        // Also after a skipped failure in the middle of a file: an open entry has to be closed
        // before the next one begins.
        if (isOpen)
            close();
    }

    void finish()
    {
        // The handle is cleared before the call, so that the destructor doesn't close it a second
        // time when the check throws. The closing writes the archive's directory, so it must
        // succeed before the replacement takes its place.
        check(zipClose(std::exchange(m_zip, nullptr), nullptr));
        m_replacement.finish();
    }

private:
    void open(const Item& item, uint type, uint dosAttributes = 0)
    {
        // The high byte names the system whose modes the entry carries, the low byte the version
        // of the format: 3 * 256 + 20 = 788. Without the first, unpackers wouldn't look for Unix
        // modes.
        constexpr int madeByUnix = 3 << 8 | 20;
        constexpr int namesAreUtf8 = 1 << 11;
        // From 2 GiB on an entry gets the large size fields. This is decided from the listed size,
        // before any contents are read.
        constexpr qint64 zip64Size = 1LL << 31;
        const auto date = item.attributes.modified.toLocalTime();
        zip_fileinfo info {};
        info.tmz_date = {
            .tm_sec = uint(date.time().second()),
            .tm_min = uint(date.time().minute()),
            .tm_hour = uint(date.time().hour()),
            .tm_mday = uint(date.date().day()),
            .tm_mon = uint(date.date().month() - 1),
            .tm_year = uint(std::max(date.date().year(), 1980)),
        };
        // The Unix type and mode fill the upper 16 bits, the DOS attributes the lower. A folder
        // with mode 0755 gives 040755, or 0x41ED, and so 0x41ED0010.
        info.external_fa = (type | uint(item.attributes.permissions)) << 16 | dosAttributes;
        check(zipOpenNewFileInZip4_64(m_zip, item.name.toUtf8().constData(), &info, nullptr, 0,
            nullptr, 0, nullptr, Z_DEFLATED, Z_DEFAULT_COMPRESSION, 0, -MAX_WBITS, DEF_MEM_LEVEL,
            Z_DEFAULT_STRATEGY, nullptr, 0, madeByUnix, namesAreUtf8,
            item.attributes.size >= zip64Size));
    }
    void write(QByteArrayView piece)
    {
        // Asked before each piece, so a large file can be stopped midway. As a writing failure it
        // also ends a packing that skips unreadable files.
        if (RunningCopies::areStopped())
            throw FileError::fromSystem(FileError::Access::Writing, ECANCELED, m_path);
        check(zipWriteInFileInZip(m_zip, piece.data(), uint(piece.size())));
    }
    void close() { check(zipCloseFileInZip(m_zip)); }

    void check(int result) const
    {
        if (result != ZIP_OK)
            fail();
    }
    [[noreturn]] void fail() const
    {
        // What was written may only fail when a buffer is emptied; then the reason is lost.
        throw FileError::fromSystem(FileError::Access::Writing, errno != 0 ? errno : EIO, m_path);
    }

    const QString m_path;
    FileReplacement m_replacement;
    zipFile m_zip;
};

void writeArchive(const QString& archive, const QList<Item>& items, Unreadable unreadable)
{
    // Whoever quits meanwhile is asked.
    const RunningCopies::Entry running;
    // The archive may lie in the folder that it packs. Its resolved path is compared with that of
    // each file, so that an earlier archive isn't packed into the new one.
    const auto old = behindLinks(archive);
    ZipWriter writer(archive);
    for (const auto& item : items) {
        switch (item.attributes.type) {
        case FileAttributes::Type::Folder: writer.addFolder(item); break;
        case FileAttributes::Type::Link:
            if (unreadable == Unreadable::Refused)
                writer.addLink(item);
            break;
        case FileAttributes::Type::File:
            if (behindLinks(item.path) != old)
                writer.addFile(item, unreadable);
            break;
        case FileAttributes::Type::Other: break;
        }
    }
    writer.finish();
}

void pack(const QString& archive, const QList<Item>& items, Unreadable unreadable)
{
    whileDiskAnswers(
        FileError::Access::Writing, archive,
        [=](const auto&) { writeArchive(archive, items, unreadable); },
        ZipArchive::longestStandstill);
}

std::optional<QByteArray> currentFile(unzFile archive, qint64 size)
{
    if (unzOpenCurrentFile(archive) != UNZ_OK)
        return std::nullopt;
    QByteArray contents(size, Qt::Uninitialized);
    // A short or failed read gives a count other than the size and so no contents. The entry is
    // closed before the count is compared, hence in either case.
    const auto read = unzReadCurrentFile(archive, contents.data(), uint(size));
    // It also compares the checksum.
    return unzCloseCurrentFile(archive) == UNZ_OK && read == size ? std::optional(contents)
                                                                  : std::nullopt;
}

}

void ZipArchive::packFolderInUse(const QString& archive, const QString& folder)
{
    Files::requireFolder(folder);
    const auto name = QFileInfo(folder).fileName() + '/';
    // The folder is an entry itself: "/data/Notes" gives "Notes/" and "Notes/a.txt", where
    // packContents gives just "a.txt".
    QList<Item> items { { folder, name, *Files::attributes(folder) } };
    collect(items, folder, name, Unreadable::Skipped);
    pack(archive, items, Unreadable::Skipped);
}

void ZipArchive::packContents(const QString& archive, const QString& folder)
{
    Files::requireFolder(folder);
    QList<Item> items;
    collect(items, folder, {}, Unreadable::Refused);
    pack(archive, items, Unreadable::Refused);
}

QMap<QString, QByteArray> ZipArchive::contents(const QString& archive,
    const std::function<bool(const QString& name)>& isWanted, qint64 mostBytes)
{
    QMap<QString, QByteArray> files;
    const std::unique_ptr<void, int (*)(unzFile)> zip(
        unzOpen64(pathBytes(archive).constData()), unzClose);
    if (!zip)
        return files;
    for (int result = unzGoToFirstFile(zip.get()); result == UNZ_OK;
         result = unzGoToNextFile(zip.get())) {
        constexpr int longestName = 4096;
        // One byte more than the library may fill, so a name that takes the full length still ends
        // with a zero.
        std::array<char, longestName + 1> name {};
        unz_file_info64 info {};
        if (unzGetCurrentFileInfo64(
                zip.get(), &info, name.data(), longestName, nullptr, 0, nullptr, 0)
            != UNZ_OK)
            break;
        const auto text = QString::fromUtf8(name.data());
        if (!isWanted(text) || info.uncompressed_size > quint64(mostBytes))
            continue;
        if (const auto contents = currentFile(zip.get(), qint64(info.uncompressed_size))) {
            files.insert(text, *contents);
            // Only what was really read counts. With a limit of 100 and files of 60, 50 and 40
            // bytes, the first leaves 40, the second is passed over and the third still fits.
            mostBytes -= contents->size();
        }
    }
    return files;
}
