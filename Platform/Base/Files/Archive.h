#pragma once

#include "Platform/Base/Queues/TimeLimit.h"

#include <limits>
#include <optional>
#include <QStringList>

/// An archive that is damaged, protected, of another kind or tries to reach out of its folder.
class ArchiveError : public AppError {
public:
    explicit ArchiveError(const QString& text)
        : AppError("Archive", 1, text)
    {
    }
};

/// What an archive may unpack to.
struct ArchiveLimits {
    qint64 bytes = std::numeric_limits<qint64>::max();
    qint64 entries = std::numeric_limits<qint64>::max();
    TimeLimit time = {};
};

/// Packs and unpacks zip, tar and 7z. Failures are an ArchiveError or a FileError.
class Archive {
public:
    enum class Format { Zip, Tar, GzipTar, Bzip2Tar, SevenZip };
    /// By the suffix, whatever its case; zip for any that isn't known.
    static Format formatOf(const QString& path);

    /// The name of each entry, in order; those of folders end with a slash.
    static QStringList list(const QString& archive, const QString& password = {},
        std::optional<Format> format = {}, const TimeLimit& time = {});

    enum class Owners { Caller, Restored };
    /// Unpacks into the folder, which is made when missing. Existing files are replaced, each by a
    /// complete one. An entry that leads out of the folder ends it with an error.
    static void extract(const QString& archive, const QString& folder, const QString& password = {},
        Owners owners = Owners::Caller, std::optional<Format> format = {},
        const ArchiveLimits& limits = {});

    /// Only zip can, and only under that name.
    static bool canHavePassword(const QString& archive);

    /// Packs a file or folder; an existing archive is replaced by the complete one, also behind a
    /// link.
    ///
    /// A zip without a password holds the contents of a folder, every other archive the folder
    /// itself. A link stands for what lies behind it; links inside a folder are packed as links.
    static void create(const QString& archive, const QString& source, const QString& password = {},
        const TimeLimit& time = {});
};
