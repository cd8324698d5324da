#include "Core/LuaAPI/FileMetadata.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/MetadataQuery.h"
#include "Platform/Base/Files/MountTable.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/VisibleItems.h"
#include "Platform/Base/Log.h"

namespace {

constexpr qint64 usualLimit = 100;

LuaResult get(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    try {
        Files::requiredAttributes(path);
    } catch (const FileError& error) {
        return LuaResult::failure(
            "Failed to create MDItem for path: " + path + ": " + error.text());
    }
    const FileMetadata file(path);
    const auto wanted = arguments.texts(1).value_or(QStringList());
    Value::Dictionary details;
    for (const auto& name : wanted.isEmpty() ? FileMetadata::names() : wanted) {
        const auto value = file.value(name);
        if (!value.isNull())
            details.insert(name, value);
    }
    return details;
}

/// The folders to search in.
QStringList foldersOf(const QString& scope)
{
    if (scope == "kMDQueryScopeHome")
        return { standardFolder(StandardFolder::Home) };
    if (scope != "kMDQueryScopeComputer")
        return { scope };
    QStringList folders;
    for (const auto& volume : MountTable::volumes(Files::contents("/proc/self/mountinfo")))
        folders.append(volume.path);
    return folders;
}

Value resultFor(const FileMetadata& file)
{
    Value::Dictionary result;
    for (const auto& [key, name] : { std::pair { "path", "kMDItemPath" },
             std::pair { "name", "kMDItemDisplayName" }, std::pair { "kind", "kMDItemKind" } }) {
        const auto value = file.value(name);
        if (!value.isNull())
            result.insert(key, value);
    }
    return result;
}

/// Adds what fits, until there are enough. What is mounted inside the folder stays out when other
/// volumes are searched, too.
void searchFolder(const QString& folder, const MetadataQuery& query, bool staysOnVolume,
    qint64 limit, Value::List& results)
{
    const auto device = Files::requiredAttributes(folder).device;
    visitVisibleItems(folder, [&](const VisibleItem& item) {
        if (staysOnVolume && item.isFolder) {
            const auto attributes = Files::attributes(item.path);
            if (!attributes || attributes->device != device)
                return VisitNext::Beside;
        }
        const FileMetadata file(item);
        if (query.matches(file))
            results.append(resultFor(file));
        return results.size() < limit ? VisitNext::Inside : VisitNext::Nothing;
    });
}

LuaResult search(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [text] = arguments.all<QString>("Missing query argument");
    std::optional<MetadataQuery> query;
    try {
        query.emplace(text);
    } catch (const AppError& error) {
        Log::error("[LuaPluginAPI] Can't search for ", text, ": ", error);
        return LuaResult::failure("Failed to create MDQuery: " + error.text());
    }
    const auto place = arguments.text(1);
    // Whoever deletes what is found would lose files elsewhere in the home folder.
    if (!place && !arguments.valueUnlessFailed(1).isNull())
        return LuaResult::failure("The scope must be a string");
    const auto scope = place.value_or("kMDQueryScopeHome");
    const bool staysOnVolume = scope == "kMDQueryScopeComputer";
    const auto limit = std::max<qint64>(1, arguments.integer(2).value_or(usualLimit));
    Value::List results;
    for (const auto& folder : foldersOf(scope)) {
        if (results.size() >= limit)
            break;
        try {
            searchFolder(folder, *query, staysOnVolume, limit, results);
        } catch (const FileError& error) {
            Log::debug("[LuaPluginAPI] Not searched: ", error);
            // Other volumes may answer.
            if (!staysOnVolume)
                return LuaResult::failure(error.text(), LuaErrorCode::OperationFailed, results);
        }
    }
    if (results.size() == usualLimit && !arguments.integer(2))
        api.noteOnce("app.metadata.search has ended at 100 files. Its argument 3 allows more");
    return results;
}

}

const LuaAPIModule& metadataModule()
{
    static const LuaAPIModule module {
        .path = "app.metadata",
        .permission = "metadata",
        .functions = {
            { .name = "get", .handler = get },
            { .name = "search", .handler = search },
        },
    };
    return module;
}
