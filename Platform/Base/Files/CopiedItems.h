#pragma once

#include <QString>
#include <sys/stat.h>
#include <unordered_set>

/// As `fstatat`, but the disk is asked: for a second the system believes what a share has told,
/// whatever others change there.
int latestStat(int folder, const char* name, struct stat* item, int flags);

/// What a copy has read. Before the original goes, it tells whether anybody has changed it since.
class CopiedItems {
public:
    /// The item as it was before its contents were read.
    void add(const QString& path, const struct stat& item);
    /// Throws a FileError when the item, or one in it, is newer than its copy. The path is that
    /// under which it was copied; by now it may have another name.
    void requireUnchanged(int folder, const QByteArray& name, const QString& path) const;

private:
    /// Of path, kind, size and date. Some disks give their files new numbers now and then.
    std::unordered_set<size_t> m_items;
};
