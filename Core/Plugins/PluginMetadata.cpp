#include "Core/Plugins/PluginMetadata.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Json.h"

namespace {

constexpr int supportedManifestVersion = 1;

template <class T> std::optional<T> decode(const Value& value)
{
    if constexpr (std::is_same_v<T, QString>)
        return value.text();
    else if constexpr (std::is_same_v<T, QStringList>)
        return value.textList();
    else if constexpr (std::is_same_v<T, bool>)
        return value.boolean();
    else
        return value.wholeNumber();
}

template <class T> void read(const Value& manifest, const char* key, T& field)
{
    const auto value = decode<T>(manifest[key]);
    if (!value)
        throw PluginMetadataError::invalidManifest(key);
    field = *value;
}

template <class T> void read(const Value& manifest, const char* key, std::optional<T>& field)
{
    if (!manifest[key].isNull())
        read(manifest, key, field.emplace());
}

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
        QString("Plugin '%1' requires manifest version %2, but this app only supports up to %3."
                " Please update the app.")
            .arg(pluginId, QString::number(version), QString::number(supportedManifestVersion)) };
}

PluginMetadataError PluginMetadataError::invalidManifest(const QString& key)
{
    return { InvalidManifest, localized("plugin.json 中的「%@」缺失或类型不正确。", key) };
}

PluginMetadata PluginMetadata::fromManifest(const Value& manifest)
{
    PluginMetadata metadata;
    read(manifest, "id", metadata.id);
    read(manifest, "name", metadata.name);
    read(manifest, "version", metadata.version);
    read(manifest, "author", metadata.author);
    read(manifest, "description", metadata.description);
    read(manifest, "main", metadata.main);
    read(manifest, "icon", metadata.icon);
    read(manifest, "locale", metadata.locale);
    read(manifest, "homepage", metadata.homepage);
    read(manifest, "permissions", metadata.permissions);
    read(manifest, "type", metadata.type);
    read(manifest, "category", metadata.category);
    read(manifest, "manifestVersion", metadata.manifestVersion);
    read(manifest, "minEngineVersion", metadata.minEngineVersion);
    read(manifest, "private", metadata.isPrivate);
    return metadata;
}

PluginMetadata PluginMetadata::loadFromFile(const QString& path)
{
    const auto metadata = fromManifest(Json::parse(Files::contents(path)));
    if (metadata.manifestVersion > supportedManifestVersion)
        throw PluginMetadataError::unsupportedManifestVersion(
            metadata.id, *metadata.manifestVersion);
    return metadata;
}

PluginMetadata PluginMetadata::loadFromDirectory(const QString& folder)
{
    return loadFromFile(folder + "/plugin.json");
}

bool PluginMetadata::isValidId(const QString& id)
{
    // A pattern that ignores case would also accept the Kelvin sign for a k.
    bool isAfterLetter = false;
    for (const QChar character : id) {
        const bool isLetter = character.unicode() < 128 && character.isLetterOrNumber();
        if (!isLetter && !(isAfterLetter && (character == '.' || character == '-')))
            return false;
        isAfterLetter = isLetter;
    }
    return isAfterLetter && id.contains('.');
}
