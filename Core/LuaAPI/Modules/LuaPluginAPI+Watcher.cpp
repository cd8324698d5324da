#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FileWatcher.h"

#include <cerrno>

namespace {

struct PathWatcher {
    LuaFunction callback;
    QString path;
    DisposeBag subscription {};
};

HandleRegistry<PathWatcher>& watchers()
{
    static auto* registry = new HandleRegistry<PathWatcher>({
        .type = "Watcher",
        .idKey = "__watcher_id",
        .idPrefix = "pw_",
        .stopFunction = "__watcher_stop",
        .limit = 50,
        .limitMessage = "Maximum watcher limit reached (50)",
        .logTag = "[LuaPluginAPI+Watcher]",
        .started = {},
    });
    return *registry;
}

QStringList flags(const FileWatcher::Changes& changes)
{
    QStringList flags;
    const auto add = [&](bool isSet, const char* name) {
        if (isSet)
            flags.append(name);
    };
    add(changes.isCreated, "created");
    add(changes.isRemoved, "removed");
    add(changes.isModified, "modified");
    add(changes.isRenamed, "renamed");
    add(changes.hasNewAttributes, "metadata");
    return flags;
}

FileWatcher::Handler delivery(const HandleAddress& address)
{
    return [address](const QString& path, const FileWatcher::Changes& changes) {
        const auto event = Value::dictionary({ { "path", path }, { "flags", flags(changes) } });
        watchers().deliver(address, { event }, [](const LuaError& error) {
            Log::error("[LuaPluginAPI+Watcher] Callback error: ", error);
        });
    };
}

/// A link to a file stays as it is when the file changes.
bool isLinkToFile(const QString& path)
{
    const auto item = Files::attributes(path);
    return item && item->type == FileAttributes::Type::Link && !Files::isFolder(path);
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto path = arguments.text(0).value_or(QString());
    if (path.isEmpty())
        return LuaResult::failure("Missing path argument");
    if (!Files::isFound(path))
        return LuaResult::failure("Path not found: " + path);
    auto watcher = std::make_shared<PathWatcher>(watcherCallback(arguments), path);
    if (watchers().isFull(api))
        return watchers().limitFailure();
    const auto address = watchers().newAddress(api);
    try {
        const auto tell = delivery(address);
        watcher->subscription.insert(FileWatcher::shared().watch(path, tell));
        if (isLinkToFile(path)) {
            const auto tellOfLink = [tell, link = absolutePath(path)](const QString&,
                                        const auto& changes) { tell(link, changes); };
            watcher->subscription.insert(
                FileWatcher::shared().watch(behindLinks(path), tellOfLink));
        }
    } catch (const AppError& error) {
        Log::warning("[LuaPluginAPI+Watcher] ", path, ": ", error);
        // The system's own words would blame a full disk.
        const auto reason = error.code() == ENOSPC
            ? QStringLiteral("There are too many folders in it, or watched by other programs")
            : error.text();
        return LuaResult::failure("Failed to start file watcher for: " + path + ": " + reason);
    }
    Log::debug("[LuaPluginAPI+Watcher] Started watcher ", address.id, " for ", path);
    return watchers().add(address, watcher);
}

LuaResult list(LuaPluginAPI& api, const LuaArguments&)
{
    return watchers().list(api, [](const QString& id, const PathWatcher& watcher) {
        return Value::dictionary({ { "id", id }, { "path", watcher.path } });
    });
}

}

const LuaAPIModule& watcherModule()
{
    static const LuaAPIModule module {
        .path = "app.watcher",
        .permission = "watcher",
        .functions = {
            { .name = "watch", .handler = watch },
            watchers().stopAllFunction("stopAll"),
            { .name = "list", .handler = list },
        },
        .setup = [](LuaPluginAPI& api) { watchers().install(api); },
    };
    return module;
}
