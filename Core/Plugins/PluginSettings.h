#pragma once

#include "Platform/Base/Values/Value.h"

#include <functional>
#include <QHash>

/// The settings of one plugin: the file `settings.json` in its data folder, and a second one for
/// what people type into password fields, which no backup holds. What they have chosen from a list
/// is read in the present language, whatever it was then. From any thread; failures to read
/// or write are thrown as AppError.
///
/// Each use makes an object of its own, since one that has read the file doesn't see what others
/// write later.
class PluginSettings {
public:
    explicit PluginSettings(const QString& pluginId);

    Value::Dictionary loadAll();
    void saveAll(const Value::Dictionary& settings);

    /// Reads, changes and writes them, with no one else between. A damaged file counts as empty,
    /// and stays beside the new one.
    void change(const std::function<void(Value::Dictionary& settings)>& change);

    /// Nothing for a missing key; a stored null is a value.
    std::optional<Value> value(const QString& key);
    /// Nothing removes the key.
    void setValue(const std::optional<Value>& value, const QString& key);
    void removeAll();

    /// Older plugins kept the file in their own folder. Answers whether its settings were taken
    /// over. In a signed plugin the file stays.
    static bool migrateSettings(const QString& installPath, const QString& pluginId);

    /// When the plugin goes. The rest goes with its data folder.
    static void removeSecrets(const QString& pluginId);

private:
    Value::Dictionary secrets() const;
    void translateChoices(Value::Dictionary& settings) const;

    QString m_settingsFilePath;
    QString m_secretsFilePath;
    QStringList m_secretNames;
    QHash<QString, QHash<QString, QString>> m_translatedChoices;
    std::optional<Value::Dictionary> m_cachedSettings;
};
