/*
 * Walks a folder's tree depth first and hands each visible item to the caller's function, whose
 * answer steers the walk. Each folder is listed completely and closed before its items are
 * reported and entered. Paths travel in two forms, raw bytes for system calls and text for the
 * caller. The first disk failure is kept in an optional shared by the whole recursion and thrown
 * at the end.
 */
#include "Platform/Base/Files/VisibleItems.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <vector>

namespace {

struct CloseFolder {
    void operator()(DIR* folder) const { ::closedir(folder); }
};

struct Entry {
    /// As the system calls it: not each name is readable text.
    QByteArray name;
    bool isFolder;
};

bool isFolder(DIR* folder, const dirent& entry)
{
    struct stat info;
    // Some file systems leave the type unknown; only then is a stat needed. It doesn't follow
    // links, so a link to a folder is no folder either way.
    if (entry.d_type != DT_UNKNOWN)
        return entry.d_type == DT_DIR;
    return fstatat(dirfd(folder), entry.d_name, &info, AT_SYMLINK_NOFOLLOW) == 0
        && S_ISDIR(info.st_mode);
}

/// Read at once, so that a deep tree doesn't keep all its folders open. A disk that fails leaves
/// the rest out, and its failure.
std::vector<Entry> visibleEntries(const QByteArray& path, std::optional<FileError>& failure)
{
    std::vector<Entry> entries;
    errno = 0;
    const std::unique_ptr<DIR, CloseFolder> folder(::opendir(path.constData()));
    bool hasList = false;
    while (const auto* entry = folder ? ::readdir(folder.get()) : nullptr) {
        if (entry->d_name[0] != '.')
            entries.push_back({ entry->d_name, isFolder(folder.get(), *entry) });
        else if (qstrcmp(entry->d_name, ".hidden") == 0)
            hasList = true;
        // A null from readdir means the end or a failure, and only errno tells which. The calls
        // above may have set it.
        errno = 0;
    }
    if (errno != 0 && !failure) {
        const auto error
            = FileError::fromSystem(FileError::Access::Reading, errno, pathText(path.chopped(1)));
        if (error.isFailureOfDisk())
            failure.emplace(error);
    }
    // Filtered after the loop, since the list may come later than the items it names.
    if (hasList) {
        const auto hidden = hiddenItems(pathText(path));
        std::erase_if(entries, [&](const Entry& entry) { return hidden.contains(entry.name); });
    }
    return entries;
}

/// False when the visit has ended. Both forms of the path end with a slash.
bool visit(const QByteArray& folder, const QString& folderText, int depth,
    const std::function<VisitNext(const VisibleItem&)>& take, std::optional<FileError>& failure)
{
    for (const auto& entry : visibleEntries(folder, failure)) {
        const auto name = pathText(entry.name);
        const VisibleItem item { folderText + name, name, entry.isFolder, depth };
        const auto next = take(item);
        if (next == VisitNext::Nothing)
            return false;
        if (next == VisitNext::Inside && entry.isFolder
            && !visit(folder + entry.name + '/', item.path + '/', depth + 1, take, failure))
            return false;
    }
    return true;
}

}

void visitVisibleItems(
    const QString& folder, const std::function<VisitNext(const VisibleItem&)>& take)
{
    // An unreadable folder inside the walk is passed over silently, so the start folder is opened
    // once here just to throw.
    FolderReader { folder };
    auto path = absolutePath(folder);
    if (!path.endsWith('/'))
        path += '/';
    std::optional<FileError> failure;
    // A visit that the caller has ended throws nothing, even after a disk failure.
    if (visit(pathBytes(path), path, 1, take, failure) && failure)
        throw *failure;
}
