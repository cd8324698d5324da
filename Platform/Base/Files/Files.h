#pragma once

#include "Platform/Base/AppError.h"

#include <functional>
#include <optional>
#include <QByteArray>
#include <QDateTime>
#include <QStringList>
#include <vector>

/// A failed file operation. The domain is "NSCocoaErrorDomain"; the code tells the kind.
class FileError : public AppError {
public:
    enum Code {
        NoSuchFileForWriting = 4,
        ReadUnknown = 256,
        ReadNoPermission = 257,
        NoSuchFileForReading = 260,
        WriteUnknown = 512,
        WriteNoPermission = 513,
        WriteFileExists = 516,
        WriteOutOfSpace = 640,
        WriteVolumeReadOnly = 642,
    };

    enum class Access { Reading, Writing };
    /// The code that fits this errno.
    static FileError fromSystem(Access access, int systemError, const QString& path);

    FileError(Code code, int systemError, const QString& path);
    QString text() const override;
    /// The disk has failed or gone: nobody knows what is there.
    bool isFailureOfDisk() const;
    /// Nothing lies there that we could reach.
    bool isMissingItem() const;

    /// errno, or 0.
    const int systemError;
    QString path;
};

/// What is known of one file, folder or link; links aren't followed.
struct FileAttributes {
    enum class Type { File, Folder, Link, Other };
    Type type;
    qint64 size;
    /// Blocks on the disk, in bytes.
    qint64 allocatedSize;
    int permissions;
    uint owner;
    uint group;
    QDateTime modified;
    std::optional<QDateTime> created;
    quint64 device;
    quint64 inode;
    /// Hard links: under how many names the same file lies on its disk.
    uint names;
    /// Something is mounted there.
    bool isMountPoint;
    /// Nobody may change, move or remove it, root included, until that is taken back.
    bool isLocked;
};

/// Hears of each piece that was copied. False ends the copy with ECANCELED and leaves nothing of
/// it.
using CopyStep = std::function<bool(qint64 bytes)>;

/// All work on files. Links stay links, nothing that exists is overwritten unasked, places such as
/// the home folder are neither removed nor moved, and failures are thrown as FileError.
class Files {
public:
    /// Of the item itself, also of a dangling link.
    static std::optional<FileAttributes> attributes(const QString& path);
    /// The same; throws when nothing lies there or it can't be examined.
    static FileAttributes requiredAttributes(const QString& path);
    /// Links are followed.
    static bool exists(const QString& path);
    /// The same; throws when the disk doesn't answer, so that nobody hears "not found" then.
    static bool isFound(const QString& path);
    static bool isFolder(const QString& path);
    /// Something lies there, be it a dangling link.
    static bool isTaken(const QString& path);
    /// Be it a dangling one.
    static bool isLink(const QString& path);
    /// Nothing lies there that we could reach. Throws when the disk doesn't answer: what people
    /// have there must not be made anew, or forgotten, before it has gone.
    static bool isMissing(const QString& path);
    /// Throws when the folder is missing, is none or can't be examined.
    static void requireFolder(const QString& path);

    /// Names in the folder, sorted, hidden ones included.
    static QStringList list(const QString& folder);
    static QByteArray contents(const QString& path);

    /// With its parents; nothing happens when it is there. The mode is that of the last folder,
    /// less what the umask takes away.
    static void makeFolder(const QString& path, int mode = 0777);
    /// The same, but its parent must be there, and nothing at the path.
    static void makeSingleFolder(const QString& path);
    static void makeLink(const QString& path, const QString& destination);
    static QString linkDestination(const QString& path);
    /// A new file; fails when anything lies at the path. Of a failed write nothing stays.
    static void createFile(const QString& path, const QByteArray& contents, int mode = 0666);
    /// The copy belongs to the caller and keeps mode, modification time and extended attributes.
    static void copy(const QString& source, const QString& destination);
    static void copy(const QString& source, const QString& destination, const CopyStep& step);
    /// Leaves out of a folder what can't be copied although the rest can, and answers why.
    static std::vector<FileError> copyWhatIsPossible(
        const QString& source, const QString& destination, const CopyStep& step);
    /// To another disk it is a copy, after which the old item goes.
    static void move(const QString& source, const QString& destination);
    static void move(const QString& source, const QString& destination, const CopyStep& step);
    /// A folder goes with all it holds; of a link only the link.
    static void remove(const QString& path);
    static void setPermissions(const QString& path, int permissions);
    /// Of a link its own date.
    static void setModified(const QString& path, const QDateTime& date);
    /// Writes beside the old file and renames over it, so that a failure leaves the old one. An
    /// existing file keeps its mode, owner and tags; a link stays, and the file behind it is
    /// replaced.
    static void replaceContents(
        const QString& path, const QByteArray& contents, int newFileMode = 0666);
    /// Writes into the file itself, which is made when missing, or puts a new one in its place
    /// where the disk allows only that. Whoever reads it meanwhile can find it half written.
    static void writeContents(const QString& path, const QByteArray& contents);
    static void appendContents(const QString& path, const QByteArray& contents);

    /// A folder for short-lived files that only this user can open.
    static QString temporaryFolder();
};
