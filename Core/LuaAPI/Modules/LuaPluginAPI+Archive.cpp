#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"

#include <QFileInfo>
#include <unistd.h>

namespace {

void makeDestination(const QString& folder)
{
    try {
        Files::makeFolder(folder);
    } catch (const FileError& error) {
        throw AppError("Archive", 1, "Failed to create destination directory: " + error.text());
    }
}

/// Works on an archive; a failure is logged and passed on.
template <class Work> auto logged(const char* complaint, Work work)
{
    try {
        return work();
    } catch (const AppError& error) {
        Log::error("[Archive] ", complaint, error);
        throw;
    }
}

/// Reads an archive. A failure also tells which of many is the damaged one.
template <class Work> auto readFrom(const QString& archive, const char* complaint, Work work)
{
    return logged(complaint, [&] {
        try {
            return work();
        } catch (const ArchiveError& error) {
            throw ArchiveError(archive + ": " + error.text());
        }
    });
}

/// Empty for none, which nil and false stand for. Anything else that is no text, such as 1234 from
/// a number field or a keyring that stays locked, must not leave the archive open to everybody.
QString passwordIn(const LuaArguments& arguments, qsizetype index)
{
    const auto& value = arguments.valueUnlessFailed(index);
    const auto text = value.text();
    if (!text && !value.isNull() && value.boolean() != false)
        throw AppError("Archive", 1, "The password must be a string");
    return text.value_or(QString());
}

/// With the folder itself, unless a file lies in it.
void removeEmptyFolders(const QString& folder)
{
    for (const auto& name : Files::list(folder)) {
        const auto path = folder + '/' + name;
        if (Files::isFolder(path) && !Files::isLink(path))
            removeEmptyFolders(path);
    }
    ::rmdir(pathBytes(folder).constData());
}

LuaResult extract(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [archive, folder]
        = arguments.all<QString, QString>("Missing archivePath or destPath argument");
    if (!Files::isFound(archive))
        return LuaResult::failure("Archive file not found: " + archive);
    const auto password = passwordIn(arguments, 2);
    const bool isNew = !Files::isTaken(folder);
    makeDestination(folder);
    try {
        readFrom(archive, "Extract failed: ", [&] {
            Archive::extract(archive, folder, password, Archive::Owners::Caller, {},
                { .time = TimeLimit(OperationTimeout::archiveOperation) });
        });
    } catch (const AppError&) {
        // A locked archive gives its folders without the files.
        if (isNew)
            removeEmptyFolders(folder);
        throw;
    }
    Log::debug("[Archive] Extracted: ", archive, " -> ", folder);
    return true;
}

LuaResult compress(LuaPluginAPI& api, const LuaArguments& arguments)
{
    auto [source, archive]
        = arguments.all<QString, QString>("Missing sourcePath or archivePath argument");
    if (!Files::isFound(source))
        return LuaResult::failure("Source path not found: " + source);
    const auto password = passwordIn(arguments, 2);
    if (arguments.count() > 2 && password.isEmpty())
        api.noteOnce("app.archive.compress uses no password, as argument 3 is empty");
    // With a password a relative archive lies beside what it holds.
    if (!password.isEmpty() && !archive.startsWith('/'))
        archive = QFileInfo(QDir::cleanPath(absolutePath(source))).path() + '/' + archive;
    makeDestination(QFileInfo(absolutePath(archive)).path());
    logged("Compress failed: ", [&] {
        Archive::create(archive, source, password, TimeLimit(OperationTimeout::archiveOperation));
    });
    Log::debug("[Archive] Compressed: ", source, " -> ", archive);
    return true;
}

LuaResult list(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [archive] = arguments.all<QString>("Missing archivePath argument");
    if (!Files::isFound(archive))
        return LuaResult::failure("Archive file not found: " + archive);
    const auto password = passwordIn(arguments, 1);
    const auto names = readFrom(archive, "List failed: ", [&] {
        auto names = Archive::list(archive, password, {}, TimeLimit(OperationTimeout::archiveList));
        if (names.isEmpty())
            throw ArchiveError("Unknown error");
        return names;
    });
    Log::debug("[Archive] Listed ", names.size(), " files in: ", archive);
    return names;
}

}

const LuaAPIModule& archiveModule()
{
    static const LuaAPIModule module {
        .path = "app.archive",
        .permission = "archive",
        .functions = {
            { .name = "extract", .handler = extract, .failureValue = false },
            { .name = "compress", .handler = compress, .failureValue = false },
            { .name = "list", .handler = list },
        },
    };
    return module;
}
