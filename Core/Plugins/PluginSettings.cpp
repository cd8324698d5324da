#include "Core/Plugins/PluginSettings.h"

#include "Core/Data/AppPaths.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Json.h"

#include <mutex>
#include <QFile>

namespace {

// Settings often hold passwords.
constexpr int fileMode = 0600;

/// Held for every use of a settings file, also from reading one to writing it back.
std::recursive_mutex settingsMutex;

QString settingsFile(const QString& pluginId)
{
    return AppPaths::pluginDataDirectory(pluginId) + "/settings.json";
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
{
}

Value::Dictionary PluginSettings::loadAll()
{
    std::scoped_lock lock(settingsMutex);
    if (!m_cachedSettings) {
        const auto contents = contentsIfThere(m_settingsFilePath);
        const auto settings = contents ? Json::parse(*contents) : Value();
        m_cachedSettings = settings.dictionary().value_or(Value::Dictionary());
    }
    return *m_cachedSettings;
}

void PluginSettings::saveAll(const Value::Dictionary& settings)
{
    std::scoped_lock lock(settingsMutex);
    replaceOwnFile(m_settingsFilePath, fileContents(settings), fileMode);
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
        // Damaged, so nothing in it can be kept.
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
