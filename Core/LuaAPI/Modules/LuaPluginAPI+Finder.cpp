#include "Core/Data/OpenWithAppLocator.h"
#include "Core/Data/StoredTexts.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Programs/Workspace.h"

namespace {

LuaResult notFound(const QString& path) { return LuaResult::failure("File not found: " + path); }

LuaResult open(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    if (!Files::isFound(path))
        return notFound(path);
    if (!Workspace::shared().open(path))
        return LuaResult::failure(
            "Failed to open: " + path + ": " + localized("没有应用可以打开它。"));
    Log::debug("[LuaPluginAPI] File opened: ", path);
    return true;
}

std::optional<QString> applicationOf(const QString& name)
{
    const auto withId = OpenWithAppLocator::applicationURL(OpenType::bundleId, name);
    return withId ? withId : OpenWithAppLocator::applicationURL({}, name);
}

LuaResult openWith(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, name] = arguments.all<QString, QString>("Missing path or appName argument");
    if (!Files::isFound(path))
        return notFound(path);
    const auto application = applicationOf(name);
    if (!application)
        return LuaResult::failure("Application not found: " + name);
    if (!Workspace::shared().openWith({ path }, *application))
        return LuaResult::failure("Failed to start: " + name);
    Log::debug("[LuaPluginAPI] File opened with ", name, ": ", path);
    return true;
}

LuaResult select(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    if (!Files::isFound(path))
        return notFound(path);
    // The file manager's answer needs an event loop.
    MainQueue::post([path = path] { Workspace::shared().reveal({ path }); });
    Log::debug("[LuaPluginAPI] File selected in Finder: ", path);
    return true;
}

}

const LuaAPIModule& finderModule()
{
    static const LuaAPIModule module {
        .path = "app.finder",
        .permission = "finder",
        .functions = {
            { .name = "open", .handler = open, .failureValue = false },
            { .name = "openWith", .handler = openWith, .failureValue = false },
            { .name = "select", .handler = select, .failureValue = false },
            { .name = "reveal", .handler = select, .failureValue = false },
        },
    };
    return module;
}
