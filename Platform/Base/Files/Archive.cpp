/*
 * Lists, unpacks and creates zip, 7z and tar archives through libarchive. Reader feeds the library
 * from an open file by callbacks and yields one entry after the other; extract() passes each to an
 * ExtractionFolder and counts it against the limits. Writer goes through the source with a
 * FolderWalk and writes into a FileReplacement, which is finished only after the archive has been
 * closed. Both check the time limit as they work. Failures of the disk are thrown as FileError,
 * apart from those of the archive, which are ArchiveError.
 */
#include "Platform/Base/Files/Archive.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/ExtractionFolder.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderWalk.h"
#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Utf8.h"

#include <algorithm>
#include <archive.h>
#include <archive_entry.h>
#include <array>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <grp.h>
#include <memory>
#include <pwd.h>
#include <QDir>
#include <QFileInfo>
#include <QSet>
#include <QStringDecoder>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

namespace {

/// Whoever has typed the password or chosen the file reads these, so they are in their language.
QString reasonText(const char* reason, bool isLocked = false)
{
    // For a .7z that has been cut off the library has no words.
    const auto text = QString::fromUtf8(reason ? reason : "Truncated");
    // These comparisons rely on the library's exact English words. A message that none of them
    // knows reaches the user unchanged.
    if (text == "Passphrase required for this entry")
        return localized("这个压缩包需要密码。");
    if (text == "Incorrect passphrase")
        return localized("压缩包的密码不正确。");
    if (text.endsWith("encrypted, but currently not supported"))
        return localized("这种压缩包有密码时无法读取。");
    const bool isDamaged = text == "Unrecognized archive format" || text.contains("bad CRC")
        || text.contains("decompression failed")
        || text.startsWith("truncated", Qt::CaseInsensitive);
    if (!isDamaged)
        return text;
    // One of 256 wrong passwords is only noticed by what comes out.
    return isLocked ? localized("压缩包的密码不正确，或者压缩包已损坏。")
                    : localized("这个文件不是可以读取的压缩包，或者已损坏。");
}

[[noreturn]] void fail(archive* archive, bool isLocked = false)
{
    throw ArchiveError(reasonText(archive_error_string(archive), isLocked));
}

/// A warning, such as one about a name in another encoding, is no failure.
void check(int result, archive* archive)
{
    // The library's codes fall as things get worse: OK is 0, WARN -20, FAILED -25 and FATAL -30.
    // So only the last two throw, while the end of the archive, 1, passes.
    if (result < ARCHIVE_WARN)
        fail(archive);
}

/// Only the record that ends every zip, which the library takes for no archive.
bool isEmptyZip(const QString& path)
{
    // Four bytes of signature and 18 zeros. The size is compared first, so that other files aren't
    // read for this.
    constexpr qint64 size = 22;
    return QFileInfo(path).size() == size
        && regularFileContents(path, size) == QByteArray("PK\5\6").leftJustified(size, '\0');
}

/// Zip and 7z hold names in Unicode, and would make one of several that aren't UTF-8. There they
/// stand as our texts write them.
bool hasUnicodeNames(Archive::Format format)
{
    return format == Archive::Format::Zip || format == Archive::Format::SevenZip;
}

/// Of a name that isn't UTF-8: Windows writes most in the encoding of its own language.
QString windowsName(const QByteArray& name)
{
    const bool isChinese = Bundle::preferredLanguage() == "zh";
    QStringDecoder decode(isChinese ? "GB18030" : "IBM850");
    // The type is spelled out because decode() returns only a proxy: the conversion to QString
    // does the decoding, and hasError() knows its answer after that.
    const QString text = decode(name);
    return decode.hasError() ? pathText(name) : text;
}

/// The library passes over the checksum of gzip. It stands at the end, when damaged files would
/// already have replaced others.
void requireWholeGzip(const QString& path, const TimeLimit& time)
{
    const auto file = openRegularFile(path);
    // gzclose_r closes the descriptor it was given, so zlib gets a duplicate and `file` keeps its
    // own.
    const std::unique_ptr<gzFile_s, int (*)(gzFile)> gzip(
        gzdopen(dup(file.number()), "rb"), gzclose_r);
    if (!gzip)
        throw FileError::fromSystem(FileError::Access::Reading, errno, path);
    // True when the file doesn't begin as gzip, such as a plain or bzip2 tar: there is no gzip
    // checksum to compare.
    if (gzdirect(gzip.get()))
        return;
    std::vector<char> buffer(256 * 1024);
    // What comes out is dropped. Reading to the end is what makes zlib compare the checksum and
    // the length.
    while (gzread(gzip.get(), buffer.data(), static_cast<unsigned>(buffer.size())) > 0)
        time.check();
    // gzread ends the loop with 0 at the end and with -1 on failure, and a file that merely stops
    // may also end with 0. Only gzerror tells these apart.
    int error = Z_OK;
    gzerror(gzip.get(), &error);
    if (error == Z_ERRNO)
        throw FileError::fromSystem(FileError::Access::Reading, errno, path);
    if (error != Z_OK)
        throw ArchiveError(reasonText("truncated"));
}

// One pass through an archive, from its first entry to its last. The library holds the address of
// this object for its callbacks, so it must stay where it is and can't be copied.
class Reader {
public:
    Reader(
        const QString& path, const QString& password, Archive::Format format, const TimeLimit& time)
        : m_path(path)
        , m_time(time)
        , m_hasUnicodeNames(hasUnicodeNames(format))
        , m_archive(archive_read_new(), archive_read_free)
    {
        // The archive is never opened then, and next() reports the end at once.
        if (format == Archive::Format::Zip && isEmptyZip(path)) {
            m_isEmpty = true;
            return;
        }
        auto* const archive = m_archive.get();
        switch (format) {
        // Reads the directory at the end, without which a cut-off archive would pass as whole.
        case Archive::Format::Zip: archive_read_support_format_zip_seekable(archive); break;
        case Archive::Format::SevenZip: archive_read_support_format_7zip(archive); break;
        // Its name may tell another compression: some programs undo it while they download.
        case Archive::Format::GzipTar:
        case Archive::Format::Bzip2Tar:
        case Archive::Format::Tar:
            archive_read_support_filter_gzip(archive);
            archive_read_support_filter_bzip2(archive);
            archive_read_support_format_tar(archive);
            break;
        }
        // Without a password none is offered, and a locked entry fails with the sentence that asks
        // for one.
        if (!password.isEmpty())
            archive_read_add_passphrase(archive, password.toUtf8().constData());
        m_file = openRegularFile(path);
        archive_read_set_callback_data(archive, this);
        archive_read_set_read_callback(archive, readPiece);
        archive_read_set_seek_callback(archive, goTo);
        archive_read_set_skip_callback(archive, skip);
        const int result = archive_read_open1(archive);
        // Opening already reads from the file. The disk's own error is looked at before the
        // library's result, here as after headers and data, because the library would word it as
        // its own.
        checkDisk();
        check(result, archive);
    }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    /// The next entry; null at the end.
    archive_entry* next()
    {
        if (m_isEmpty)
            return nullptr;
        m_time.check();
        archive_entry* entry = nullptr;
        // The entry belongs to the library, which uses it again for the next header. Callers must
        // be done with it, and with texts taken from it, by then.
        const int result = archive_read_next_header(m_archive.get(), &entry);
        checkDisk();
        if (result == ARCHIVE_EOF)
            return nullptr;
        check(result, m_archive.get());
        // Kept for read(), where damaged data of an encrypted entry may also mean a wrong
        // password.
        m_isLocked = archive_entry_is_data_encrypted(entry) != 0;
        return entry;
    }

    QByteArray nameOf(archive_entry* entry) const
    {
        // Null when the name can't be expressed in the encoding of the process; the UTF-8 form may
        // still exist.
        const char* name = archive_entry_pathname(entry);
        if (!name)
            name = archive_entry_pathname_utf8(entry);
        if (!name)
            throw ArchiveError("The archive holds a name that can't be read");
        // Tar names are plain bytes and stay as they are, whatever their encoding.
        if (!m_hasUnicodeNames)
            return name;
        const auto text = textIfUtf8(name);
        return textBytes(text ? *text : windowsName(name));
    }

    /// Does the library join accents with their letters? The names that GNU's tar writes stay.
    bool joinsAccents() const
    {
        // For tar, the exact format is known only once a header has been read, so ask after
        // next().
        return archive_format(m_archive.get()) != ARCHIVE_FORMAT_TAR_GNUTAR;
    }

    size_t read(char* buffer, size_t size)
    {
        m_time.check();
        const auto count = archive_read_data(m_archive.get(), buffer, size);
        checkDisk();
        // Stricter than check(): a mere warning counts as a failure for data. 0 is the end of the
        // entry.
        if (count < 0)
            fail(m_archive.get(), m_isLocked);
        return static_cast<size_t>(count);
    }

private:
    static la_ssize_t readPiece(archive*, void* reader, const void** piece)
    {
        auto& self = *static_cast<Reader*>(reader);
        // The library expects 0 at the end of the file and a negative number on failure. errno is
        // saved at once, before later calls can change it, and m_diskError is never cleared, so
        // each later checkDisk() throws too.
        const auto count = ::read(self.m_file.number(), self.m_piece.data(), self.m_piece.size());
        if (count < 0)
            self.m_diskError = errno;
        *piece = self.m_piece.data();
        return count;
    }

    static la_int64_t goTo(archive*, void* reader, la_int64_t distance, int from)
    {
        return lseek(static_cast<Reader*>(reader)->m_file.number(), distance, from);
    }

    /// The last byte is left to be read, which shows whether the file has been cut off before it.
    static la_int64_t skip(archive* archive, void* reader, la_int64_t distance)
    {
        // lseek goes past the end without complaint, so a full skip would hide a missing end.
        // Asked for 1000 bytes at position 500, this goes to 1499 and reports 999; the library
        // then has to read the last one. If seeking fails it reports 0, and the library reads
        // through instead.
        const auto start = goTo(archive, reader, 0, SEEK_CUR);
        const auto end = start < 0
            ? start
            : goTo(archive, reader, std::max<qint64>(distance - 1, 0), SEEK_CUR);
        return end < 0 ? 0 : end - start;
    }

    /// The library would take what a failing disk gives for a damaged archive, and people would
    /// delete it.
    void checkDisk() const
    {
        if (m_diskError != 0)
            throw FileError::fromSystem(FileError::Access::Reading, m_diskError, m_path);
    }

    const QString m_path;
    const TimeLimit m_time;
    const bool m_hasUnicodeNames;
    // Members are destroyed in reverse order, so the library is let go while the file and the
    // buffer that its callbacks use still exist.
    FileDescriptor m_file;
    std::vector<char> m_piece = std::vector<char>(64 * 1024);
    int m_diskError = 0;
    std::unique_ptr<archive, int (*)(archive*)> m_archive;
    bool m_isEmpty = false;
    /// The last entry.
    bool m_isLocked = false;
};

/// As Macs write a name, with the accents behind their letters.
QByteArray asOnMac(const QByteArray& name)
{
    // "é" as one character of two bytes becomes "e" and a combining accent, three bytes together.
    // A name that isn't UTF-8 comes back unchanged.
    const auto text = textIfUtf8(name);
    return text ? text->normalized(QString::NormalizationForm_D).toUtf8() : name;
}

/// The number that a name has on this machine, else the one that the archive gives.
uint ownerOf(archive_entry* entry)
{
    // An archive from another machine may give "anna" the number 1000 where she has 1001 here: the
    // name wins. A missing name, an unknown one or a failed lookup leaves the archive's number.
    const char* name = archive_entry_uname(entry);
    std::array<char, 16384> buffer;
    passwd user;
    passwd* found = nullptr;
    if (name && getpwnam_r(name, &user, buffer.data(), buffer.size(), &found) == 0 && found)
        return user.pw_uid;
    return static_cast<uint>(archive_entry_uid(entry));
}

uint groupOf(archive_entry* entry)
{
    const char* name = archive_entry_gname(entry);
    std::array<char, 16384> buffer;
    group group;
    // The variable above hides the type of the same name, hence `struct`.
    struct group* found = nullptr;
    if (name && getgrnam_r(name, &group, buffer.data(), buffer.size(), &found) == 0 && found)
        return group.gr_gid;
    return static_cast<uint>(archive_entry_gid(entry));
}

ExtractionFolder::Item itemOf(archive_entry* entry, const QByteArray& name, Archive::Owners owners)
{
    ExtractionFolder::Item item {
        .name = name,
        .permissions = static_cast<int>(archive_entry_perm(entry)),
        .owner = 0,
        .group = 0,
        .modified = {},
    };
    // Accounts are looked up only when owners are to be restored; otherwise both numbers stay 0.
    if (owners == Archive::Owners::Restored) {
        item.owner = ownerOf(entry);
        item.group = groupOf(entry);
    }
    if (archive_entry_mtime_is_set(entry))
        item.modified = { archive_entry_mtime(entry), archive_entry_mtime_nsec(entry) };
    return item;
}

// One archive being written. The constructor opens it, add() takes an item with everything below
// it, and finish() must come last. When something throws before that, the FileReplacement is
// destroyed without having been finished.
class Writer {
public:
    Writer(const QString& path, const QString& password, const TimeLimit& time)
        : m_path(path)
        , m_time(time)
        , m_file(path)
        , m_archive(archive_write_new(), archive_write_free)
    {
        // An archive inside the folder that is packed doesn't hold itself, nor its older version.
        remember(m_file.descriptor(), {});
        const auto place = pathBytes(behindLinks(path));
        // O_PATH needs no right to read the older archive, as only its device and inode matter. If
        // there is none yet, nothing more is remembered.
        const FileDescriptor old(open(place.constData(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        if (old)
            remember(old.number(), place.sliced(place.lastIndexOf('/') + 1));

        auto* const archive = m_archive.get();
        const auto format = Archive::formatOf(path);
        switch (format) {
        case Archive::Format::Zip: check(archive_write_set_format_zip(archive), archive); break;
        case Archive::Format::SevenZip:
            check(archive_write_set_format_7zip(archive), archive);
            break;
        case Archive::Format::GzipTar:
            check(archive_write_add_filter_gzip(archive), archive);
            break;
        case Archive::Format::Bzip2Tar:
            check(archive_write_add_filter_bzip2(archive), archive);
            break;
        case Archive::Format::Tar: break;
        }
        // The three kinds of tar share one format and differ only in the filter chosen above.
        if (format != Archive::Format::Zip && format != Archive::Format::SevenZip)
            check(archive_write_set_format_pax_restricted(archive), archive);
        // Has the library store names as UTF-8, the form in which addEntry() hands them over for
        // zip.
        if (format == Archive::Format::Zip)
            check(archive_write_set_options(archive, "zip:hdrcharset=UTF-8"), archive);
        // Reached for zip alone: create() refuses a password for any other ending.
        if (!password.isEmpty()) {
            // The only protection that every program for zip files can undo.
            check(archive_write_set_options(archive, "zip:encryption=traditional"), archive);
            check(archive_write_set_passphrase(archive, password.toUtf8().constData()), archive);
        }
        // Comes last, because the library accepts formats, filters and options only before it is
        // opened.
        check(archive_write_open_fd(archive, m_file.descriptor()), archive);
    }

    /// The item with all it holds. An empty name in the archive stands for its top.
    void add(FolderWalk& place, const QByteArray& item, const QByteArray& name)
    {
        m_time.check();
        struct stat info;
        if (fstatat(place.number(), item.constData(), &info, AT_SYMLINK_NOFOLLOW) != 0)
            place.fail(item);
        // Device and inode together identify a file. The archive being written matches under any
        // name, its older version only under its own.
        const auto isItself = [&](const Own& own) {
            return own.device == info.st_dev && own.inode == info.st_ino
                && (own.name.isEmpty() || own.name == item);
        };
        if (std::ranges::any_of(m_own, isItself))
            return;
        // Nobody could unpack it.
        if (name.size() >= PATH_MAX)
            place.fail(item, ENAMETOOLONG);
        switch (info.st_mode & S_IFMT) {
        case S_IFDIR: addFolder(place, item, name, info); break;
        case S_IFREG: addFile(place, item, name); break;
        case S_IFLNK: addLink(place, item, name, info); break;
        default: break; // Pipes and sockets mean nothing elsewhere.
        }
    }

    void finish()
    {
        // Closing writes what the library still holds, such as the directory at the end of a zip,
        // so the file can be finished only afterwards.
        checkWritten(archive_write_close(m_archive.get()));
        m_file.finish();
    }

private:
    struct Own {
        dev_t device;
        ino_t inode;
        /// Under others a hard link is a file like any. Empty for all names.
        QByteArray name;
    };

    void remember(int descriptor, const QByteArray& name)
    {
        struct stat info;
        if (fstat(descriptor, &info) == 0)
            m_own.push_back({ info.st_dev, info.st_ino, name });
    }

    void addFolder(
        FolderWalk& place, const QByteArray& item, const QByteArray& name, const struct stat& info)
    {
        // With the name "photos" the folder gets the entry "photos/" and its child becomes
        // "photos/a.jpg". With an empty name the folder gets no entry, and the child is just
        // "a.jpg".
        const auto prefix = name.isEmpty() ? name : name + '/';
        if (!name.isEmpty())
            addEntry(prefix, info, {});
        // While the children are added, `place` stands in their folder, and their names are looked
        // up relative to it. Each enter() needs its leave(), or the siblings that follow would be
        // sought in the wrong folder.
        place.enter(item);
        for (const auto& child : place.names())
            add(place, child, prefix + child);
        place.leave();
    }

    void addLink(
        FolderWalk& place, const QByteArray& item, const QByteArray& name, const struct stat& info)
    {
        QByteArray target(PATH_MAX, '\0');
        // readlinkat writes no closing zero and tells only the length, so the buffer is cut to it
        // below. The target is stored as text and not followed.
        const auto length
            = readlinkat(place.number(), item.constData(), target.data(), target.size());
        if (length < 0)
            place.fail(item);
        addEntry(name, info, target.left(length));
    }

    void addFile(FolderWalk& place, const QByteArray& item, const QByteArray& name)
    {
        // The item may have been exchanged since add() looked at it. O_NOFOLLOW refuses a link,
        // O_NONBLOCK keeps a pipe from waiting for its writer, and the type is checked again on
        // the open descriptor.
        const FileDescriptor file(openat(
            place.number(), item.constData(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        struct stat info;
        if (!file || fstat(file.number(), &info) != 0)
            place.fail(item);
        if (!S_ISREG(info.st_mode))
            place.fail(item, EINVAL);
        // The header announces the size ahead of the data, so it is settled first. The loop then
        // writes exactly that many bytes: what is appended meanwhile is left out.
        info.st_size = readableSize(file, m_time);
        if (info.st_size < 0)
            place.fail(item);
        addEntry(name, info, {});
        for (qint64 left = info.st_size; left > 0;) {
            m_time.check();
            // With full reads, a file of 600 KiB goes through the buffer in pieces of 256, 256 and
            // 88 KiB.
            const auto count
                = read(file.number(), m_buffer.data(), std::min<qint64>(left, m_buffer.size()));
            if (count < 0)
                place.fail(item);
            // The rest would be filled with zeros.
            if (count == 0)
                throw ArchiveError("A file became shorter while it was packed: " + pathText(name));
            const auto written = archive_write_data(m_archive.get(), m_buffer.data(), count);
            // archive_write_data returns a number of bytes, or a negative code; checkWritten()
            // wants a status, so any negative number becomes a fatal one.
            checkWritten(written < 0 ? ARCHIVE_FATAL : ARCHIVE_OK);
            left -= count;
        }
        checkWritten(archive_write_finish_entry(m_archive.get()));
    }

    // Writes the header, which the data of a file must follow. `linkTarget` is empty for
    // everything but a symbolic link.
    void addEntry(const QByteArray& name, const struct stat& info, const QByteArray& linkTarget)
    {
        const std::unique_ptr<archive_entry, void (*)(archive_entry*)> entry(
            archive_entry_new(), archive_entry_free);
        archive_entry_copy_stat(entry.get(), &info);
        // Zip and 7z get Unicode, with bytes that aren't UTF-8 in the form that pathText() gives
        // them; tar gets the name's bytes as they are.
        const auto written
            = hasUnicodeNames(Archive::formatOf(m_path)) ? pathText(name).toUtf8() : name;
        archive_entry_set_pathname(entry.get(), written.constData());
        if (!linkTarget.isEmpty())
            archive_entry_set_symlink(entry.get(), linkTarget.constData());
        checkWritten(archive_write_header(m_archive.get(), entry.get()));
    }

    void checkWritten(int result) const
    {
        // Without an error the library gives null, which becomes an empty text and matches none of
        // the cases below.
        const QByteArray reason = archive_error_string(m_archive.get());
        // A 7z is collected there first.
        const bool isTemporary
            = reason == "fwrite function failed" || reason.endsWith("temporary file");
        // The library's words for a full disk and the like; only the number tells which.
        if (result < ARCHIVE_WARN && (isTemporary || reason == "Write error"))
            throw FileError::fromSystem(FileError::Access::Writing, archive_errno(m_archive.get()),
                isTemporary ? qEnvironmentVariable("TMPDIR", "/tmp") + '/' : m_path);
        check(result, m_archive.get());
    }

    const QString m_path;
    const TimeLimit m_time;
    // Declared before m_archive and so destroyed after it: freeing an archive that hasn't been
    // closed may still write to this descriptor.
    FileReplacement m_file;
    std::unique_ptr<archive, int (*)(archive*)> m_archive;
    std::vector<char> m_buffer = std::vector<char>(256 * 1024);
    std::vector<Own> m_own;
};

}

Archive::Format Archive::formatOf(const QString& path)
{
    // Capitals don't matter: "A.TGZ" is a gzip tar. Any ending not listed here counts as zip, also
    // none at all.
    const auto name = path.toLower();
    const auto endsWith = [&](std::initializer_list<const char*> suffixes) {
        return std::ranges::any_of(
            suffixes, [&](const char* suffix) { return name.endsWith(QLatin1String(suffix)); });
    };
    if (endsWith({ ".tar.gz", ".tgz" }))
        return Format::GzipTar;
    if (endsWith({ ".tar.bz2", ".tbz2" }))
        return Format::Bzip2Tar;
    if (endsWith({ ".tar" }))
        return Format::Tar;
    if (endsWith({ ".7z" }))
        return Format::SevenZip;
    return Format::Zip;
}

QStringList Archive::list(const QString& archive, const QString& password,
    std::optional<Format> format, const TimeLimit& time)
{
    Reader reader(archive, password, format.value_or(formatOf(archive)), time);
    QStringList names;
    // Only headers are asked for, no data, so a list that succeeds doesn't prove that the contents
    // can be unpacked.
    while (auto* entry = reader.next()) {
        auto name = pathText(reader.nameOf(entry));
        if (archive_entry_filetype(entry) == AE_IFDIR && !name.endsWith('/'))
            name += '/';
        names.append(name);
    }
    return names;
}

void Archive::extract(const QString& archive, const QString& folder, const QString& password,
    Owners owners, std::optional<Format> format, const ArchiveLimits& limits)
{
    const auto kind = format.value_or(formatOf(archive));
    Reader reader(archive, password, kind, limits.time);
    // Goes through the whole file once more, before the target folder is set up, so that a damaged
    // archive is refused before anything is unpacked.
    if (kind != Format::Zip && kind != Format::SevenZip)
        requireWholeGzip(archive, limits.time);
    ExtractionFolder target(folder, owners);
    // Counts down while `limits` keeps the original numbers for the message.
    auto left = limits;
    QSet<QByteArray> names;
    // Reaching a limit exactly is allowed. With 40 bytes left, an entry that announces 50 throws
    // before it is unpacked; with a limit of 3 entries the fourth brings the count to -1 and
    // throws.
    const auto checkLimits = [&](qint64 announcedBytes = 0) {
        if (left.bytes < announcedBytes || left.entries < 0)
            throw ArchiveError(QStringLiteral("It unpacks to more than %1 MB or %2 files")
                                   .arg(limits.bytes / 1'000'000)
                                   .arg(limits.entries));
    };
    while (auto* entry = reader.next()) {
        --left.entries;
        // Rather than when the disk is full.
        checkLimits(archive_entry_size(entry));
        const auto item = itemOf(entry, reader.nameOf(entry), owners);
        // Two files may have one name now. The earlier one goes out of the way.
        const auto otherName = reader.joinsAccents() ? asOnMac(item.name) : item.name;
        // A Mac's archive may hold "é.txt" twice, once with the accent joined and once behind its
        // letter, and the library gives both the joined name. The first is unpacked under it and
        // remembered. When the second comes, the first is renamed to the separated spelling, so
        // neither replaces the other. Names without accents are the same in both spellings and
        // skip this.
        if (otherName != item.name && archive_entry_filetype(entry) != AE_IFDIR) {
            if (names.contains(item.name))
                target.rename(item.name, otherName);
            names.insert(item.name);
        }
        // Asked before the type, since a hard link may also call itself a regular file and would
        // then be unpacked as a separate one.
        if (const char* existing = archive_entry_hardlink(entry)) {
            target.addHardLink(item, existing);
            continue;
        }
        switch (archive_entry_filetype(entry)) {
        case AE_IFDIR: target.addFolder(item); break;
        case AE_IFREG:
            target.addFile(item, [&](char* buffer, size_t size) {
                const auto count = reader.read(buffer, size);
                // The announced size can be missing or wrong, so what really comes out is counted
                // too, and checked before the piece is handed on to be written.
                left.bytes -= static_cast<qint64>(count);
                checkLimits();
                return count;
            });
            break;
        case AE_IFLNK: target.addLink(item, archive_entry_symlink(entry)); break;
        default: throw ArchiveError("The archive holds a device or pipe: " + pathText(item.name));
        }
    }
    // Reached only when all entries have come through; after an exception the target is destroyed
    // without it.
    target.finish();
}

bool Archive::canHavePassword(const QString& archive)
{
    // Goes by the ending alone, unlike formatOf(): "backup.dat" would be written as a zip, but
    // can't have a password.
    return archive.endsWith(QLatin1String(".zip"), Qt::CaseInsensitive);
}

void Archive::create(
    const QString& archive, const QString& source, const QString& password, const TimeLimit& time)
{
    if (!password.isEmpty() && !canHavePassword(archive))
        throw ArchiveError("Password protection is not supported for this archive format");
    Files::requiredAttributes(source);
    // `named` is the source as the caller calls it, `item` what lies behind its links. If
    // "/home/pictures" links to "/data/photos", the contents come from "photos" and the archive
    // calls them "pictures". cleanPath also removes a slash at the end, which would leave no file
    // name.
    const QFileInfo named(QDir::cleanPath(QFileInfo(source).absoluteFilePath()));
    const QFileInfo item(behindLinks(named.filePath()));
    // The archive may not exist yet, so the links of its folder are resolved first and then, if
    // there is something at that place, its own. This comparison catches only the source itself;
    // an archive inside a source folder is passed over by Writer::add().
    const auto target = behindLinks(placeOf(archive));
    if (target == item.filePath())
        throw ArchiveError("An archive can't hold itself: " + archive);
    const bool isFolder = Files::isFolder(source);
    // add() silently passes over pipes and sockets, so one given as the source would otherwise
    // make an empty archive.
    if (!isFolder && Files::requiredAttributes(item.filePath()).type == FileAttributes::Type::Other)
        throw ArchiveError("Neither a file nor a folder: " + source);
    // A folder "photos" packed into a zip without a password has its contents at the top, such as
    // "a.jpg". With a password, or as 7z or tar, they lie in "photos/".
    const bool holdsContents = formatOf(archive) == Format::Zip && password.isEmpty() && isFolder;
    const auto itemName = pathBytes(item.fileName());
    Writer writer(archive, password, time);
    FolderWalk place(item.path());
    // The walk starts in the parent folder and takes the item by name. The root folder has no
    // name, so there it is "."; its name in the archive is empty too, which puts its contents at
    // the top.
    writer.add(place, itemName.isEmpty() ? "." : itemName,
        holdsContents ? QByteArray() : pathBytes(named.fileName()));
    writer.finish();
}
