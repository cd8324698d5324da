#include "Core/Plugins/PluginConfigCache.h"

#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/WrittenText.h"

#include <algorithm>

namespace {

std::optional<Value::List> dictionariesIn(const Value& value)
{
    auto items = value.list();
    const auto isDictionary = [](const Value& item) { return item.dictionary().has_value(); };
    if (items && !std::ranges::all_of(*items, isDictionary))
        items.reset();
    return items;
}

std::optional<PluginSettingsSchema> schemaIn(const Value& settings)
{
    if (!settings.dictionary())
        return std::nullopt;
    return PluginSettingsSchema { settings["title"].text(), dictionariesIn(settings["fields"]),
        settings };
}

/// The names under which a field's value may be stored.
QStringList namesOf(const Value& field, const PluginConfig& config)
{
    QStringList names;
    for (const auto* key : { "id", "key" }) {
        if (const auto name = field[key].text())
            names.append(config.localized(*name));
    }
    return names;
}

QHash<QString, QHash<QString, QString>> translatedChoices(const PluginConfig& config)
{
    QHash<QString, QHash<QString, QString>> choices;
    if (!config.settingsSchema || !config.localization)
        return choices;
    QList<PluginLocalization> languages;
    for (const auto& field : config.settingsSchema->fields.value_or(Value::List())) {
        const auto options = writtenTexts(field["options"]).value_or(QStringList());
        QStringList present;
        for (const auto& option : options)
            present.append(config.localized(option));
        if (field["type"].text() != "select" || present == options)
            continue;
        if (languages.isEmpty())
            languages = PluginLocalization::inAllLanguages(config.installPath);
        QHash<QString, QString> texts;
        for (const auto& language : languages) {
            for (qsizetype index = 0; index < options.size(); ++index) {
                const auto text = language.interpolate(options[index]);
                if (!present.contains(text) && !texts.contains(text))
                    texts.insert(text, present[index]);
            }
        }
        for (const auto& name : namesOf(field, config))
            choices.insert(name, texts);
    }
    return choices;
}

std::optional<Value> readManifest(const QString& path)
{
    QByteArray contents;
    try {
        contents = PluginFolder::text(path);
    } catch (const AppError&) {
        Log::error("[PluginConfigCache] plugin.json not found at: ", path);
        return std::nullopt;
    }
    try {
        if (const auto manifest = Json::parse(contents); manifest.dictionary())
            return manifest;
    } catch (const AppError&) {
    }
    Log::error("[PluginConfigCache] Failed to parse plugin.json as dictionary");
    return std::nullopt;
}

std::optional<PluginConfig> readConfig(const QString& folder)
{
    const auto manifest = readManifest(folder + "/plugin.json");
    if (!manifest)
        return std::nullopt;
    PluginConfig config;
    try {
        config.metadata = PluginMetadata::fromManifest(*manifest);
    } catch (const AppError&) {
        Log::error("[PluginConfigCache] Failed to decode PluginMetadata from plugin.json");
        return std::nullopt;
    }
    config.settingsSchema = schemaIn((*manifest)["settings"]);
    config.rawMenus = dictionariesIn((*manifest)["menus"]);
    if (PluginLocalization::exists(folder)) {
        config.localization
            = std::make_shared<const PluginLocalization>(folder, config.metadata.locale);
    }
    config.installPath = folder;
    config.translatedChoices = translatedChoices(config);
    Log::debug("[PluginConfigCache] Loaded config for plugin: ", config.metadata.id);
    return config;
}

}

QString PluginConfig::localized(const QString& text) const
{
    return localization && text.contains("{{") ? localization->interpolate(text) : text;
}

QStringList PluginConfig::secretSettings() const
{
    return settingsOfTypes({ "password", "secure" });
}

QStringList PluginConfig::pathSettings() const
{
    return settingsOfTypes({ "file", "folder", "dropzone" });
}

QStringList PluginConfig::settingsOfTypes(const QStringList& types) const
{
    QStringList names;
    if (!settingsSchema)
        return names;
    for (const auto& field : settingsSchema->fields.value_or(Value::List())) {
        if (types.contains(field["type"].text().value_or(QString())))
            names += namesOf(field, *this);
    }
    return names;
}

PluginConfigCache& PluginConfigCache::shared()
{
    // Never destroyed: plugins may still ask while the process exits.
    static auto* cache = new PluginConfigCache;
    return *cache;
}

PluginConfigCache::PluginConfigCache() { Log::debug("[PluginConfigCache] Initialized"); }

std::optional<PluginConfig> PluginConfigCache::config(const QString& pluginId)
{
    return m_configs.value(pluginId, [&] {
        const auto plugin = Plugin::installed(pluginId);
        return plugin ? readConfig(plugin->installPath) : std::nullopt;
    });
}

void PluginConfigCache::preload(const QList<Plugin>& plugins)
{
    for (const auto& plugin : plugins)
        m_configs.value(plugin.id, [&] { return readConfig(plugin.installPath); });
    Log::info("[PluginConfigCache] Preloaded ", plugins.size(), " plugins");
}

void PluginConfigCache::invalidate(const QString& pluginId)
{
    if (m_configs.contains(pluginId))
        Log::info("[PluginConfigCache] Invalidated cache for plugin: ", pluginId);
    m_configs.remove(pluginId);
}

void PluginConfigCache::invalidateAll()
{
    Log::info("[PluginConfigCache] Invalidated all caches (", m_configs.size(), " plugins)");
    m_configs.clear();
}

bool PluginConfigCache::hasSettings(const QString& pluginId)
{
    const auto config = this->config(pluginId);
    return config && config->settingsSchema
        && !config->settingsSchema->fields.value_or(Value::List()).isEmpty();
}

std::optional<Value> PluginConfigCache::localizedSettingsConfig(const QString& pluginId)
{
    const auto config = this->config(pluginId);
    if (!config || !config->settingsSchema)
        return std::nullopt;
    const auto& settings = config->settingsSchema->rawDict;
    return config->localization ? config->localization->localizeDictionary(settings) : settings;
}
