/*
 * Runs a plugin in a real Lua engine, on a serial queue of its own, for a test to drive. The
 * constructor settles folder, metadata and permissions on the calling thread, then builds the API
 * on the queue, where later code runs as well. What fails in Lua leaves `run` as an exception and
 * `result` as text.
 */
#include "Tests/Support/PluginSandbox.h"

#include "Core/Data/AppPaths.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/LuaAPI/ThreadScheduler.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"

namespace {

QString makePluginFolder()
{
    const QString id = "org.example.sandbox";
    const auto folder = AppPaths::pluginsDirectory() + '/' + id;
    Files::makeFolder(folder);
    const auto manifest
        = Value::dictionary({ { "id", id }, { "name", "Sandbox" }, { "version", "1.0" } });
    Files::replaceContents(folder + "/plugin.json", Json::text(manifest).toUtf8());
    return folder;
}

}

QString lineOfJson(const Value& value) { return Json::text(withTextKeys(value)); }

// The JSON text may hold "a\/b" for a path, which becomes "a/b" here.
QString readableJson(const Value& value) { return lineOfJson(value).replace("\\/", "/"); }

PluginSandbox::PluginSandbox(const Plugin& plugin)
    : m_queue(LuaEngine::makeQueue("net.brenlow.Tevolta.sandbox"))
{
    const auto folder = plugin.folder.isEmpty() ? makePluginFolder() : plugin.folder;
    const auto metadata = PluginMetadata::loadFromDirectory(folder);
    // An empty list is still an answer and replaces the manifest's; only an absent one falls back
    // to it.
    const auto permissions = plugin.permissions ? plugin.permissions : metadata.permissions;
    m_api = onQueue([&] {
        auto api = LuaPluginAPI::create(
            m_queue, PluginPermissionRegistry::restrictedModules(permissions));
        api->setCurrentPlugin(::Plugin(metadata, folder));
        if (PluginLocalization::exists(folder))
            api->setLocalization(
                std::make_shared<const PluginLocalization>(folder, metadata.locale));
        return api;
    });
}

PluginSandbox::PluginSandbox(const QStringList& permissions)
    : PluginSandbox(Plugin { .permissions = permissions })
{
}

PluginSandbox::~PluginSandbox() { unload(); }

Value PluginSandbox::run(const QString& code)
{
    return onQueue([&] {
        m_api->beginRun();
        return m_api->engine().execute(code);
    });
}

QString PluginSandbox::result(const QString& code)
{
    try {
        return lineOfJson(run(code));
    } catch (const AppError& error) {
        return error.text();
    }
}

void PluginSandbox::waitForCoroutines()
{
    const Answer<bool> end;
    // Registering takes the queue only briefly. The wait happens elsewhere, since waiting on the
    // serial queue would block all its other work.
    onQueue([&] { m_api->threadScheduler().whenIdle([end] { end.give(true); }); });
    inBackground([end] { end.wait(); });
}

void PluginSandbox::unload()
{
    m_api.reset();
    // An empty task at the end of the serial queue: once it has run, whatever was posted before it
    // has run too.
    onQueue([] {});
}
