#include "Core/LuaAPI/FileSearchFunctions.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PathText.h"
#include "Core/LuaAPI/TextFile.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Digits.h"
#include "Platform/Base/Values/SecondsSince1970.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Programs/FileNotes.h"

namespace {

/// A failure is logged and passed on.
template <class Work> auto logged(const QString& complaint, Work work)
{
    try {
        return work();
    } catch (const FileError& error) {
        Log::error("[LuaPluginAPI] ", complaint, error);
        throw;
    }
}

template <class Work> LuaResult changeFiles(const QString& complaint, Work work)
{
    logged(complaint, work);
    return true;
}

template <class Work>
LuaResult changeOne(const LuaArguments& arguments, const QString& complaint, Work work)
{
    const auto [path] = arguments.all<QString>("Invalid arguments");
    return changeFiles(complaint, [&] { work(path); });
}

template <class Work>
LuaResult changeTwo(const LuaArguments& arguments, const QString& complaint, Work work)
{
    const auto [first, second] = arguments.all<QString, QString>("Invalid arguments");
    return changeFiles(complaint, [&] { work(first, second); });
}

template <class Question>
Value answerOf(const LuaArguments& arguments, const QString& complaint, Question question)
{
    const auto [path] = arguments.all<QString>("Invalid arguments");
    return logged(complaint, [&] { return question(path); });
}

LuaResult read(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Invalid arguments");
    const auto text
        = logged("Failed to read file " + path + ": ", [&] { return TextFile::read(path); });
    Log::debug("[LuaPluginAPI] File read");
    if (text)
        return *text;
    Log::error("[LuaPluginAPI] File is not valid UTF-8, cannot read as text");
    return LuaResult::failure("File is not valid UTF-8 (binary file?): " + path
        + ". Use io.open(path, 'rb'):read('a') to read binary content.");
}

LuaResult write(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeTwo(arguments, "Failed to write file " + arguments.text(0).value_or("") + ": ",
        [](const QString& path, const QString& content) {
            Files::writeContents(path, content.toUtf8());
            Log::debug("[LuaPluginAPI] File written");
        });
}

LuaResult append(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeTwo(arguments, "Failed to append file " + arguments.text(0).value_or("") + ": ",
        [](const QString& path, const QString& content) {
            Files::appendContents(path, content.toUtf8());
        });
}

/// Other languages put a file into "photos/". Here it would become one that is called "photos".
void requireName(const QString& destination, const QString& source)
{
    if (destination.endsWith('/') && !Files::isFolder(source))
        throw AppError("File", 1, "The file's name is missing at the end: " + destination);
}

LuaResult copy(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeTwo(
        arguments, "Failed to copy file: ", [](const QString& source, const QString& destination) {
            requireName(destination, source);
            Files::copy(source, destination);
            Log::debug("[LuaPluginAPI] File copied: ", source, " -> ", destination);
        });
}

LuaResult move(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeTwo(
        arguments, "Failed to move file: ", [](const QString& source, const QString& destination) {
            requireWholePath(source);
            // A new name alone would take the item into the home folder.
            requireWholePath(destination);
            requireName(destination, source);
            Files::move(source, destination);
            moveFileNotes(source, destination);
            Log::debug("[LuaPluginAPI] File moved: ", source, " -> ", destination);
        });
}

LuaResult deleteItem(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeOne(arguments, "Failed to delete file: ", [](const QString& path) {
        requireWholePath(path);
        Files::remove(path);
        forgetFileNotes(path);
        Log::debug("[LuaPluginAPI] File deleted");
    });
}

LuaResult mkdir(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeOne(arguments, "Failed to create directory: ", [](const QString& path) {
        Files::makeFolder(path);
        Log::debug("[LuaPluginAPI] Directory created");
    });
}

Value attributeTable(const QString& path)
{
    using Type = FileAttributes::Type;
    const auto item = Files::requiredAttributes(path);
    return Value::dictionary({
        { "size", item.size },
        { "createdDate", item.created ? secondsSince1970(*item.created) : 0.0 },
        { "modifiedDate", secondsSince1970(item.modified) },
        { "isDirectory", item.type == Type::Folder },
        { "isFile", item.type == Type::File },
        { "isSymbolicLink", item.type == Type::Link },
        { "permissions", QString::number(item.permissions, 8) },
    });
}

Value attributesOf(const LuaArguments& arguments)
{
    return answerOf(arguments, "Failed to get file attributes: ", attributeTable);
}

LuaResult attributes(LuaPluginAPI&, const LuaArguments& arguments)
{
    return attributesOf(arguments);
}

/// Answers with one entry of the attributes.
LuaHandler attribute(const char* name)
{
    return [name](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        return attributesOf(arguments)[name];
    };
}

LuaResult chmod(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto path = arguments.text(0);
    if (!path || arguments.count() < 2)
        return LuaResult::failure("Invalid arguments");
    const auto digits = arguments.text(1);
    const auto mode = digits ? numberOfDigits(*digits, 8) : arguments.integer(1);
    if (!mode)
        return LuaResult::failure("Invalid mode argument");
    return changeFiles("Failed to change permissions: ", [&] {
        Files::setPermissions(*path, int(*mode));
        Log::debug("[LuaPluginAPI] Permissions changed");
    });
}

LuaResult list(LuaPluginAPI&, const LuaArguments& arguments)
{
    return answerOf(arguments, "Failed to list directory: ", [](const QString& path) -> Value {
        const auto names = Files::list(path);
        Log::debug("[LuaPluginAPI] Directory listed");
        return names;
    });
}

LuaResult link(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeTwo(
        arguments, "Failed to create symlink: ", [](const QString& target, const QString& path) {
            Files::makeLink(path, target);
            Log::debug("[LuaPluginAPI] Symlink created");
        });
}

LuaResult readlink(LuaPluginAPI&, const LuaArguments& arguments)
{
    return answerOf(arguments, "Failed to read symlink: ", [](const QString& path) -> Value {
        return Files::linkDestination(path);
    });
}

LuaResult temp(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto options = arguments.options(0);
    const auto folder = options.text("dir").value_or(QString());
    const auto path = joinedPath(folder.isEmpty() ? Files::temporaryFolder() : folder,
        options.text("prefix").value_or("tmp") + '_' + uniqueId()
            + options.text("suffix").value_or(QString()));
    if (options.boolean("directory").value_or(false))
        changeFiles("Failed to create directory: ", [&] { Files::makeFolder(path); });
    else
        changeFiles("Failed to write file " + path + ": ", [&] { Files::createFile(path, {}); });
    return path;
}

}

const LuaAPIModule& fileModule()
{
    static const LuaAPIModule module {
        .path = "app.file",
        .permission = "file",
        .functions = {
            { .name = "read", .handler = read },
            { .name = "write", .handler = write, .failureValue = false },
            { .name = "append", .handler = append, .failureValue = false },
            { .name = "copy", .handler = copy, .failureValue = false },
            { .name = "move", .handler = move, .failureValue = false },
            { .name = "delete", .handler = deleteItem, .failureValue = false },
            { .name = "mkdir", .handler = mkdir, .failureValue = false },
            { .name = "size", .handler = attribute("size") },
            { .name = "creationDate", .handler = attribute("createdDate") },
            { .name = "modificationDate", .handler = attribute("modifiedDate") },
            { .name = "permissions", .handler = attribute("permissions") },
            { .name = "attributes", .handler = attributes },
            { .name = "chmod", .handler = chmod, .failureValue = false },
            { .name = "list", .handler = list },
            { .name = "glob", .handler = globFiles },
            { .name = "find", .handler = findFiles },
            { .name = "link", .handler = link, .failureValue = false },
            { .name = "readlink", .handler = readlink },
            { .name = "temp", .handler = temp, .failureValue = false },
        },
    };
    return module;
}
