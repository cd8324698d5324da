#pragma once

#include "Platform/Base/Values/Value.h"

#include <functional>

/// The settings file of one plugin, `settings.json` in its data folder. From any thread; failures
/// to read or write are thrown as AppError.
///
/// Each use makes an object of its own, since one that has read the file doesn't see what others
/// write later.
class PluginSettings {
public:
    explicit PluginSettings(const QString& pluginId);

    Value::Dictionary loadAll();
    void saveAll(const Value::Dictionary& settings);

    /// Reads, changes and writes the file, with no one else between. One that can't be read counts
    /// as empty.
    void change(const std::function<void(Value::Dictionary& settings)>& change);

    /// Nothing for a missing key; a stored null is a value.
    std::optional<Value> value(const QString& key);
    /// Nothing removes the key.
    void setValue(const std::optional<Value>& value, const QString& key);
    void removeAll();

    /// Older plugins kept the file in their own folder. Answers whether its settings were taken
    /// over. In a signed plugin the file stays.
    static bool migrateSettings(const QString& installPath, const QString& pluginId);

private:
    QString m_settingsFilePath;
    std::optional<Value::Dictionary> m_cachedSettings;
};
