#pragma once

#include "Platform/Base/Queues/Disposable.h"

#include <array>
#include <mutex>
#include <optional>
#include <QHash>
#include <QString>

class AppDatabase;

/// The preferences of the user, shared by application and extension. Values are texts; no
/// operation throws. Reading seldom touches the database.
class PreferencesManager {
public:
    static PreferencesManager& shared();

    explicit PreferencesManager(AppDatabase& database);
    ~PreferencesManager();
    PreferencesManager(const PreferencesManager&) = delete;
    PreferencesManager& operator=(const PreferencesManager&) = delete;

    /// True for "1" and "true".
    bool getBool(const QString& key, bool defaultValue = false);
    std::optional<QString> getString(const QString& key);
    // These tell nobody; `postSettingDidChanged` does.
    void setBool(const QString& key, bool value);
    void setString(const QString& key, const QString& value);
    void remove(const QString& key);

    // Writing one of these tells every process.
    bool finderSyncEnabled();
    void setFinderSyncEnabled(bool enabled);
    bool externalDevicesEnabled();
    void setExternalDevicesEnabled(bool enabled);
    bool launchAtLogin();
    void setLaunchAtLogin(bool enabled);
    bool showStatusBarIcon();
    void setShowStatusBarIcon(bool shown);

    /// The masks for Log::setLevels, from nothing to everything.
    static constexpr std::array logLevels { 0, 1, 3, 7, 15, 31 };
    /// One of these masks.
    int logLevel();
    void setLogLevel(int mask);

    /// Makes every process read menus and preferences anew.
    void postSettingDidChanged();

private:
    void setAndPost(const QString& key, const QString& value);

    AppDatabase& m_database;
    std::mutex m_mutex;
    /// Also remembers that a key has no value.
    QHash<QString, std::optional<QString>> m_cache;
    /// Counts the changes, so that a value read before one of them isn't kept.
    quint64 m_changes = 0;
    Disposable m_observation;
};
