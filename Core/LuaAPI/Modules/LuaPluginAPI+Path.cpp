#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PathText.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/LuaAPI/TextFunctions.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Log.h"

namespace {

using Type = FileAttributes::Type;

/// A function of one path.
template <class Work> LuaHandler ofPath(Work work) { return ofText("Missing path argument", work); }

/// The same, but of the path's names alone, without a look at the disk.
template <class Work> LuaHandler ofPathText(Work work)
{
    return ofPath([work](const QString& path) { return std::invoke(work, PathText(path)); });
}

/// A function of a path and a second text, which the failure names.
template <class Work> LuaHandler ofPathAnd(const QString& second, Work work)
{
    return ofTwoTexts("Missing path or " + second + " argument",
        [work](const QString& path, const QString& other) { return work(PathText(path), other); });
}

LuaHandler folder(StandardFolder folder)
{
    return [folder](
               LuaPluginAPI&, const LuaArguments&) -> LuaResult { return standardFolder(folder); };
}

QString withoutDot(QString extension)
{
    return extension.startsWith('.') ? extension.sliced(1) : extension;
}

bool isAbsolute(const QString& path) { return path.startsWith('/') || path.startsWith('~'); }

/// Of the item itself, also of a link.
bool isOfType(const QString& path, Type type)
{
    try {
        return Files::requiredAttributes(path).type == type;
    } catch (const FileError& error) {
        Log::error("[LuaPluginAPI] Failed to get file attributes: ", error);
        // Plugins make anew what is missing.
        if (!error.isMissingItem())
            throw;
        return false;
    }
}

std::optional<QString> partAt(const LuaArguments& arguments, qsizetype index)
{
    const auto& value = arguments.value(index);
    return value.number() ? textForm(value) : value.text();
}

LuaResult join(LuaPluginAPI&, const LuaArguments& arguments)
{
    std::optional<PathText> path;
    for (qsizetype index = 0; index < arguments.count(); ++index) {
        if (const auto part = partAt(arguments, index))
            path = path ? path->appended(*part) : PathText(*part);
    }
    if (!path)
        return LuaResult::failure("Missing path arguments");
    // The path would be that of the folder, or begin in the working one. Somebody then deletes it.
    if (!partAt(arguments, 0))
        return LuaResult::failure("The first part of the path is missing");
    return partAt(arguments, arguments.count() - 1)
        ? LuaResult(path->text())
        : LuaResult::failure("The last part of the path is missing");
}

LuaResult hasExtension(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    const auto extension = PathText(path).extension();
    const auto wanted = arguments.text(1);
    // Any file would do for a list such as { "jpg", "png" }.
    if (!wanted && !arguments.value(1).isNull())
        return LuaResult::failure("The extension must be a string");
    return wanted ? extension.toLower() == withoutDot(*wanted).toLower() : !extension.isEmpty();
}

}

const LuaAPIModule& pathModule()
{
    static const LuaAPIModule module {
        .path = "app.path",
        .functions = {
            { .name = "basename", .handler = ofPathText(&PathText::basename) },
            { .name = "name", .handler = ofPathText(&PathText::name) },
            { .name = "extension", .handler = ofPath([](const QString& path) {
                 return path.isEmpty() ? QString() : PathText(path).extension();
             }) },
            { .name = "dirname",
                .handler
                = ofPathText([](const PathText& path) { return path.parent().text(); }) },
            { .name = "join", .handler = join },
            { .name = "normalize",
                .handler
                = ofPathText([](const PathText& path) { return path.normalized().text(); }) },
            { .name = "expandTilde", .handler = ofPath(expandingTilde) },
            { .name = "absolute", .handler = ofPath([](const QString& path) {
                 return PathText(expandingTilde(path)).normalized().text();
             }) },
            { .name = "relative",
                .handler = ofPathAnd("base", [](const PathText& path, const QString& base) {
                    return path.normalized().relativeTo(PathText(base).normalized());
                }) },
            { .name = "isAbsolute", .handler = ofPath(isAbsolute), .failureValue = false },
            { .name = "isRelative",
                .handler = ofPath([](const QString& path) { return !isAbsolute(path); }),
                .failureValue = false },
            { .name = "hasExtension", .handler = hasExtension, .failureValue = false },
            { .name = "exists", .handler = ofPath(Files::isFound), .failureValue = false },
            { .name = "isDirectory",
                .handler = ofPath([](const QString& path) { return isOfType(path, Type::Folder); }),
                .failureValue = false },
            { .name = "isFile",
                .handler = ofPath([](const QString& path) { return isOfType(path, Type::File); }),
                .failureValue = false },
            { .name = "isSymlink",
                .handler = ofPath([](const QString& path) { return isOfType(path, Type::Link); }),
                .failureValue = false },
            { .name = "withExtension",
                .handler = ofPathAnd("extension", [](const PathText& path, const QString& extension) {
                    return path.withExtension(withoutDot(extension)).text();
                }) },
            { .name = "withName",
                .handler = ofPathAnd("name", [](const PathText& path, const QString& name) {
                    return path.withName(name).text();
                }) },
            { .name = "withBasename",
                .handler = ofPathAnd("basename", [](const PathText& path, const QString& basename) {
                    return path.withBasename(basename).text();
                }) },
            { .name = "withDirname",
                .handler = ofPathAnd("dirname", [](const PathText& path, const QString& dirname) {
                    return PathText(dirname).appended(path.basename()).text();
                }) },
            { .name = "home", .handler = folder(StandardFolder::Home) },
            { .name = "temp", .handler = [](LuaPluginAPI&, const LuaArguments&) -> LuaResult {
                 // Plugins append names to it.
                 return Files::temporaryFolder() + '/';
             } },
            { .name = "desktop", .handler = folder(StandardFolder::Desktop) },
            { .name = "documents", .handler = folder(StandardFolder::Documents) },
            { .name = "downloads", .handler = folder(StandardFolder::Downloads) },
            { .name = "applications",
                .handler = [](LuaPluginAPI&, const LuaArguments&) -> LuaResult {
                    return "/usr/share/applications";
                } },
            { .name = "caches", .handler = folder(StandardFolder::Caches) },
            { .name = "library", .handler = [](LuaPluginAPI&, const LuaArguments&) -> LuaResult {
                 return LuaResult::failure("This desktop has no such folder");
             } },
            { .name = "movies", .handler = folder(StandardFolder::Videos) },
            { .name = "music", .handler = folder(StandardFolder::Music) },
            { .name = "pictures", .handler = folder(StandardFolder::Pictures) },
            { .name = "components", .handler = ofPathText(&PathText::components) },
            { .name = "split", .handler = ofPathText([](const PathText& path) {
                 return Value::dictionary(
                     { { "dirname", path.parent().text() }, { "basename", path.basename() } });
             }) },
            { .name = "splitext", .handler = ofPathText([](const PathText& path) {
                 return Value::dictionary(
                     { { "name", path.name() }, { "extension", path.extension() } });
             }) },
        },
    };
    return module;
}
