#include "Core/Plugins/PluginSettings.h"

#include "Core/Data/AppPaths.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Json.h"

#include <algorithm>
#include <mutex>
#include <QFile>
#include <QFileInfo>

namespace {

// Settings often hold passwords.
constexpr int fileMode = 0600;

/// Held for every use of a settings file, also from reading one to writing it back.
std::recursive_mutex settingsMutex;

QString settingsFile(const QString& pluginId)
{
    return AppPaths::pluginDataDirectory(pluginId) + "/settings.json";
}

Value::Dictionary valuesIn(const QString& file)
{
    const auto contents = contentsIfThere(file);
    const auto values = contents ? Json::parse(*contents) : Value();
    return values.dictionary().value_or(Value::Dictionary());
}

/// Its folder is made for the first settings. When there is no room for it, people read that.
void write(const QString& file, const QByteArray& contents)
{
    Files::makeFolder(QFileInfo(file).path());
    replaceOwnFile(file, contents, fileMode);
}

QByteArray fileContents(const Value::Dictionary& settings)
{
    for (auto entry = settings.begin(); entry != settings.end(); ++entry) {
        try {
            Json::text(entry.value());
        } catch (const AppError& error) {
            throw AppError("PluginSettings", 1,
                localized("设置「%@」的值无法保存。", entry.key().text().value_or(QString())) + ' '
                    + error.text());
        }
    }
    return Json::text(settings, Json::Layout::Indented).toUtf8();
}

}

PluginSettings::PluginSettings(const QString& pluginId)
    : m_settingsFilePath(settingsFile(pluginId))
    , m_secretsFilePath(AppPaths::pluginSecretsFile(pluginId))
{
    if (const auto config = PluginConfigCache::shared().config(pluginId)) {
        m_secretNames = config->secretSettings();
        m_translatedChoices = config->translatedChoices;
    }
}

Value::Dictionary PluginSettings::secrets() const
{
    try {
        return valuesIn(m_secretsFilePath);
    } catch (const FileError&) {
        throw;
    } catch (const AppError& error) {
        // Damaged. The other settings are still good.
        Log::error("[PluginSettings] Passwords can't be read: ", error);
        return {};
    }
}

void PluginSettings::translateChoices(Value::Dictionary& settings) const
{
    for (auto choice = m_translatedChoices.begin(); choice != m_translatedChoices.end(); ++choice) {
        const auto setting = settings.find(choice.key());
        if (setting == settings.end())
            continue;
        const auto text = setting->text().value_or(QString());
        if (const auto present = choice->constFind(text); present != choice->cend())
            *setting = *present;
    }
}

Value::Dictionary PluginSettings::loadAll()
{
    std::scoped_lock lock(settingsMutex);
    if (m_cachedSettings)
        return *m_cachedSettings;
    const auto stored = valuesIn(m_settingsFilePath);
    auto settings = stored;
    // An old backup brings old ones. Those of this computer are nowhere else.
    settings.insert(secrets());
    translateChoices(settings);
    m_cachedSettings = settings;
    // From an earlier version of the program or the plugin, or from a backup of that time.
    const bool hasOpenSecrets = std::ranges::any_of(
        m_secretNames, [&](const QString& name) { return stored.contains(name); });
    if (hasOpenSecrets) {
        try {
            saveAll(settings);
        } catch (const AppError& error) {
            Log::error("[PluginSettings] Passwords stay in the settings file: ", error);
        }
    }
    return settings;
}

void PluginSettings::saveAll(const Value::Dictionary& settings)
{
    std::scoped_lock lock(settingsMutex);
    const auto oldSecrets = secrets();
    Value::Dictionary open;
    Value::Dictionary newSecrets;
    for (auto entry = settings.begin(); entry != settings.end(); ++entry) {
        // What was secret once stays so, also while the manifest can't be read.
        const bool isSecret = oldSecrets.contains(entry.key())
            || m_secretNames.contains(entry.key().text().value_or(QString()));
        (isSecret ? newSecrets : open).insert(entry.key(), entry.value());
    }
    const auto contents = fileContents(open);
    // First, so that a value on its way here is never in neither file.
    if (newSecrets != oldSecrets)
        write(m_secretsFilePath, fileContents(newSecrets));
    write(m_settingsFilePath, contents);
    m_cachedSettings = settings;
}

void PluginSettings::change(const std::function<void(Value::Dictionary& settings)>& change)
{
    std::scoped_lock lock(settingsMutex);
    Value::Dictionary settings;
    try {
        settings = loadAll();
    } catch (const FileError&) {
        // Nobody knows what would be lost.
        throw;
    } catch (const AppError&) {
        // Damaged. An editor may still show some of it.
        if (const auto contents = contentsIfThere(m_settingsFilePath))
            write(m_settingsFilePath + ".old", *contents);
        settings = secrets();
    }
    change(settings);
    saveAll(settings);
}

std::optional<Value> PluginSettings::value(const QString& key)
{
    const auto settings = loadAll();
    const auto entry = settings.find(key);
    return entry == settings.end() ? std::nullopt : std::optional(*entry);
}

void PluginSettings::setValue(const std::optional<Value>& value, const QString& key)
{
    std::scoped_lock lock(settingsMutex);
    auto settings = loadAll();
    if (value)
        settings.insert(key, *value);
    else
        settings.remove(key);
    saveAll(settings);
}

void PluginSettings::removeAll() { saveAll({}); }

bool PluginSettings::migrateSettings(const QString& installPath, const QString& pluginId)
{
    const auto oldFile = installPath + "/settings.json";
    const auto newFile = settingsFile(pluginId);
    const auto old = Files::attributes(oldFile);
    // Behind a link, a plugin's settings would replace another file of the user's.
    if (!old || old->type != FileAttributes::Type::File)
        return false;
    std::scoped_lock lock(settingsMutex);
    // A signature may cover the file; without it the plugin would be refused.
    const bool isSigned = Files::exists(installPath + "/plugin.sig");
    try {
        if (Files::exists(newFile)) {
            if (!isSigned)
                Files::remove(oldFile);
            return false;
        }
        if (isSigned)
            Files::copy(oldFile, newFile);
        else
            Files::move(oldFile, newFile);
        QFile::setPermissions(newFile, QFile::ReadOwner | QFile::WriteOwner);
        return true;
    } catch (const FileError&) {
        return false;
    }
}

void PluginSettings::removeSecrets(const QString& pluginId)
{
    std::scoped_lock lock(settingsMutex);
    const auto file = AppPaths::pluginSecretsFile(pluginId);
    if (Files::isTaken(file))
        Files::remove(file);
}
