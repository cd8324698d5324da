#include "Core/LuaAPI/FileSearchFunctions.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/NamePattern.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/VisibleItems.h"
#include "Platform/Base/Log.h"

#include <cerrno>
#include <dirent.h>
#include <glob.h>
#include <QRegularExpression>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr qint64 usualLimit = 1000;

QByteArray literalPattern(const QByteArray& path)
{
    QByteArray pattern;
    for (const char character : path) {
        if (QByteArrayView("*?[\\").contains(character))
            pattern += '\\';
        pattern += character;
    }
    return pattern;
}

/// Does the path go through "." or ".." where the pattern doesn't spell them out? ".*" finds both,
/// and whoever deletes what it found would delete the folder and its parent.
bool leavesFolder(const QByteArray& path, const QByteArray& pattern)
{
    const auto names = path.split('/');
    const auto patterns = pattern.split('/');
    for (qsizetype index = 0; index < names.size(); ++index) {
        const auto& name = names[index];
        if ((name == "." || name == "..") && patterns.value(index) != name)
            return true;
    }
    return false;
}

/// Without a folder the list is empty, and on a disk that fails it lacks something. Why, stands
/// beside it.
LuaResult foundBefore(const FileError& error, const QStringList& paths)
{
    return LuaResult::failure(error.text(), LuaErrorCode::OperationFailed, paths);
}

/// That of a disk which failed while `glob` worked in this thread. It passes over what can't be
/// read.
thread_local int diskError = 0;

FileError readingError(int systemError, const QString& path = {})
{
    return FileError::fromSystem(FileError::Access::Reading, systemError, path);
}

/// What is merely missing or closed doesn't count.
void noteError()
{
    const auto error = errno;
    if (readingError(error).isFailureOfDisk())
        diskError = error;
}

void* openFolder(const char* path)
{
    auto* folder = ::opendir(path);
    if (!folder)
        noteError();
    return folder;
}

dirent* nextEntry(void* folder)
{
    errno = 0;
    auto* entry = ::readdir(static_cast<DIR*>(folder));
    if (!entry)
        noteError();
    return entry;
}

template <auto look> int lookAt(const char* path, struct stat* info)
{
    const int result = look(path, info);
    if (result != 0)
        noteError();
    return result;
}

/// Paths that begin with the folder as it is given, sorted by their bytes.
QList<QByteArray> matchesOf(const QByteArray& word, const QByteArray& folder)
{
    glob_t found {};
    found.gl_opendir = openFolder;
    found.gl_readdir = nextEntry;
    found.gl_closedir = [](void* folder) { ::closedir(static_cast<DIR*>(folder)); };
    found.gl_stat = lookAt<::stat>;
    found.gl_lstat = lookAt<::lstat>;
    const auto pattern = literalPattern(folder) + '/' + word;
    QList<QByteArray> paths;
    if (::glob(pattern.constData(), GLOB_NOSORT | GLOB_ALTDIRFUNC, nullptr, &found) == 0) {
        for (size_t index = 0; index < found.gl_pathc; ++index) {
            const QByteArray path = found.gl_pathv[index];
            const bool exists = ::access(path.constData(), F_OK) == 0;
            if (!exists)
                noteError();
            if (exists && !leavesFolder(path.sliced(folder.size() + 1), word))
                paths.append(path);
        }
    }
    ::globfree(&found);
    std::ranges::sort(paths);
    return paths;
}

}

LuaResult globFiles(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [folder, pattern] = arguments.all<QString, QString>("Invalid arguments");
    static const QRegularExpression dangerous(R"([;|&$`"'\\(){}!<>~#\n\r])");
    if (pattern.contains(dangerous)) {
        Log::error("[LuaPluginAPI+File] globFiles: pattern contains dangerous characters, "
                   "rejected: ",
            pattern);
        return LuaResult::failure("The pattern has characters that aren't allowed: " + pattern);
    }
    QStringList paths;
    try {
        FolderReader { folder };
    } catch (const FileError& error) {
        return foundBefore(error, {});
    }
    diskError = 0;
    // What lies in the root folder has only its slash.
    const auto folderBytes = folder == "/" ? QByteArray() : pathBytes(folder);
    static const QRegularExpression blanks("[ \\t]+");
    static const QRegularExpression extraSlashes("^/+|(?<=/)/+");
    for (auto word : pattern.split(blanks, Qt::SkipEmptyParts)) {
        if (word.remove(extraSlashes).isEmpty())
            continue;
        // The system also takes each byte of a letter for one, so "???" finds a Chinese one.
        const QRegularExpression letters(QRegularExpression::wildcardToRegularExpression(word));
        for (const auto& path : matchesOf(word.toUtf8(), folderBytes)) {
            const auto name = pathText(path.sliced(folderBytes.size() + 1));
            if (word.contains('[') || letters.match(name).hasMatch())
                paths.append(pathText(path));
        }
    }
    if (diskError != 0)
        return foundBefore(readingError(diskError, folder), paths);
    return paths;
}

LuaResult findFiles(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [folder] = arguments.all<QString>("Invalid arguments");
    const auto options = arguments.options(1);
    const auto name = options.text("name");
    // Whoever deletes what is found would lose all other files.
    if (arguments.text(1) || arguments.texts(1))
        return LuaResult::failure("The options must be a table");
    if (!name && !options.value("name").isNull())
        return LuaResult::failure("The name must be a string");
    const auto pattern = name ? std::optional<NamePattern>(*name) : std::nullopt;
    const auto type = options.text("type").value_or("any");
    // Such as "folder", which finds files, too.
    if (!QStringList { "file", "directory", "any" }.contains(type))
        api.noteOnce("app.file.find can't use the value of the option “type”");
    const bool takesFiles = type != "directory";
    const bool takesFolders = type != "file";
    const auto maxDepth = options.integer("maxDepth").value_or(0);
    const auto limit = options.integer("limit").value_or(usualLimit);

    QStringList paths;
    const auto isWanted = [&](const VisibleItem& item) {
        return (item.isFolder ? takesFolders : takesFiles)
            && (!pattern || pattern->matches(item.name));
    };
    try {
        visitVisibleItems(folder, [&](const VisibleItem& item) {
            if (isWanted(item)) {
                paths.append(item.path);
                if (paths.size() >= limit)
                    return VisitNext::Nothing;
            }
            return item.depth == maxDepth ? VisitNext::Beside : VisitNext::Inside;
        });
    } catch (const FileError& error) {
        Log::error("[LuaPluginAPI] Failed to enumerate directory: ", folder);
        return foundBefore(error, paths);
    }
    Log::debug("[LuaPluginAPI] File find: ", paths.size(), " results in ", folder);
    if (paths.size() == usualLimit && !options.integer("limit"))
        api.noteOnce("app.file.find has ended at 1000 paths. The option “limit” allows more");
    return paths;
}
