/*
 * Writes a manifest and a Lua script into a temporary folder, loads the plugin from there and
 * stores its row in the shared database. The script appends a word to the file "log" when it is
 * run and at each of its lifecycle hooks, which is how a test learns what was called and in which
 * order.
 */
#include "Tests/Support/InstalledPlugin.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Files/Files.h"

#include <SQLiteCpp/Database.h>

InstalledPlugin::InstalledPlugin(
    const QString& id, const QByteArray& script, const QByteArray& more)
{
    // `more` is put right behind the version, so it has to bring its own leading comma.
    write("plugin.json",
        R"({ "id": ")" + id.toUtf8() + R"(", "name": "Test", "version": "1.0.0")" + more + " }");
    write("main.lua", R"(
function note(text)
    local log = io.open(_PLUGIN_DIR .. "/log", "a")
    log:write(text, " ")
    log:close()
end
note("run")
local Test = Plugin:extend()
function Test:onLoad() note("load") end
function Test:onUnload() note("unload") end
function Test:onInstall() note("install") end
function Test:onUpdate(version) note("update:" .. version) end
function Test:onUninstall() note("uninstall") end
function Test:init()
)" + script + R"(
end
return Test
)");
    // Reads the manifest, so the files have to be written before.
    plugin = Plugin(PluginMetadata::loadFromDirectory(m_folder.path()), m_folder.path());
    AppDatabase::shared().write([&](SQLite::Database& database) { plugin.insert(database); });
}

InstalledPlugin::~InstalledPlugin() { removeRow(); }

void InstalledPlugin::removeRow()
{
    AppDatabase::shared().write(
        [&](SQLite::Database& database) { Plugin::remove(database, plugin.id); });
}

void InstalledPlugin::write(const QString& name, const QByteArray& contents)
{
    Files::replaceContents(path(name), contents);
}

void InstalledPlugin::setEnabled(bool enabled)
{
    plugin.enabled = enabled;
    AppDatabase::shared().write([&](SQLite::Database& database) { plugin.update(database); });
}

QStringList InstalledPlugin::notes() const
{
    // The file first appears with the first note, so a plugin that never ran has none.
    if (!Files::exists(path("log")))
        return {};
    // "run load " becomes "run" and "load"; the empty part after the last space is dropped.
    return QString::fromUtf8(Files::contents(path("log"))).split(' ', Qt::SkipEmptyParts);
}
