/*
 * Turns a `plugin.json` into a `PluginMetadata` or throws. Loading from a folder leads to
 * `loadFromFile()`, which parses the text, has `fromManifest()` check the keys and then compares
 * the manifest version.
 */
#include "Core/Plugins/PluginMetadata.h"

#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/RecordMembers.h"

namespace {

constexpr int supportedManifestVersion = 1;

}

PluginMetadataError::PluginMetadataError(Reason reason, const QString& text)
    : AppError("PluginMetadataError", reason, text)
    , reason(reason)
{
}

PluginMetadataError PluginMetadataError::unsupportedManifestVersion(
    const QString& pluginId, qint64 version)
{
    return { UnsupportedManifestVersion,
        localized("「%@」需要更新版本的 Tevolta Pro：它的 plugin.json 是第 %@ 版，此应用只能读取到"
                  "第 %@ 版。",
            pluginId, QString::number(version), QString::number(supportedManifestVersion)) };
}

PluginMetadataError PluginMetadataError::invalidManifest(const QString& key)
{
    return { InvalidManifest, localized("plugin.json 中的「%@」缺失或类型不正确。", key) };
}

// The type of the member decides: a plain `QString` must be there, an optional one may be missing.
// The first key that fails ends the reading.
PluginMetadata PluginMetadata::fromManifest(const Value& manifest)
{
    PluginMetadata metadata;
    const RecordReader read(manifest);
    try {
        read("id", metadata.id);
        read("name", metadata.name);
        read("version", metadata.version);
        read("author", metadata.author);
        read("description", metadata.description);
        read("main", metadata.main);
        read("icon", metadata.icon);
        read("locale", metadata.locale);
        read("homepage", metadata.homepage);
        read("permissions", metadata.permissions);
        read("type", metadata.type);
        read("category", metadata.category);
        read("manifestVersion", metadata.manifestVersion);
        read("minEngineVersion", metadata.minEngineVersion);
        read("private", metadata.isPrivate);
    } catch (const RecordMemberError& error) {
        throw PluginMetadataError::invalidManifest(error.member);
    }
    return metadata;
}

PluginMetadata PluginMetadata::loadFromFile(const QString& path)
{
    const auto contents = PluginFolder::text(path);
    Value manifest;
    try {
        manifest = Json::parse(contents);
    } catch (const AppError& error) {
        // Keeps domain and code, so callers can still tell the errors apart, and adds which file
        // is meant.
        throw AppError(error.domain(), error.code(), "plugin.json: " + error.text());
    }
    const auto metadata = fromManifest(manifest);
    // A manifest without a version passes, since an empty optional is less than any number. The
    // check follows the reading because its message needs the id.
    if (metadata.manifestVersion > supportedManifestVersion)
        throw PluginMetadataError::unsupportedManifestVersion(
            metadata.id, *metadata.manifestVersion);
    return metadata;
}

PluginMetadata PluginMetadata::loadFromDirectory(const QString& folder)
{
    return loadFromFile(folder + "/plugin.json");
}

// "com.example.my-plugin" passes. "a..b" fails at the second dot, which doesn't follow a letter or
// digit, "a.b-" at its end and "clock" for want of a dot. An empty id fails as well.
bool PluginMetadata::isValidId(const QString& id)
{
    // A pattern that ignores case would also accept the Kelvin sign for a k.
    bool isAfterLetter = false;
    for (const QChar character : id) {
        // `isLetterOrNumber()` alone would accept letters of every alphabet.
        const bool isLetter = character.unicode() < 128 && character.isLetterOrNumber();
        if (!isLetter && !(isAfterLetter && (character == '.' || character == '-')))
            return false;
        isAfterLetter = isLetter;
    }
    return isAfterLetter && id.contains('.');
}
