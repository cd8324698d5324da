/*
 * Builds a plugin in a temporary folder, from a script, a manifest kept in memory and a signature.
 * `set` writes the whole manifest anew and signs, whereas after `write` the caller decides whether
 * to sign.
 */
#include "Tests/Support/PluginSource.h"

#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/SigningKey.h"

PluginSource::PluginSource(const QString& id)
{
    Files::makeFolder(folder());
    write("main.lua", R"(
local Tool = Plugin:extend()
function Tool:init()
    self:registerHandler("go", function() return _PLUGIN_METADATA.version end)
end
return Tool
)");
    // Nothing of this is on disk until the call of `set` below, which inserts the same id again
    // and thereby writes the file and signs.
    m_manifest = Value::dictionary({ { "id", id }, { "name", "Tool" }, { "version", "1.0.0" },
        { "menus", Value::list({ Value::dictionary({ { "id", "go" }, { "title", "Go" } }) }) } });
    set("id", id);
}

void PluginSource::set(const QString& key, const Value& value)
{
    m_manifest.insert(key, value);
    write("plugin.json", Json::text(m_manifest).toUtf8());
    sign();
}

void PluginSource::write(const QString& name, const QByteArray& contents) const
{
    Files::replaceContents(folder() + '/' + name, contents);
}

void PluginSource::sign() const
{
    if (!PluginSignatureVerifier::signPlugin(folder(), signingKey()))
        qFatal("The plugin couldn't be signed");
}

QString PluginSource::packed() const
{
    // Beside the folder, so that a second archive doesn't contain the first.
    const auto archive = path("plugin.zip");
    Archive::create(archive, folder());
    return archive;
}
