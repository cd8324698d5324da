#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Values/ReadCache.h"

#include <optional>
#include <QString>

class AppDatabase;

/// Keeps the user's preferences as texts, for application and extension. No operation throws, and
/// reading seldom touches the database. `Preferences.h` lists them with their types.
class PreferencesManager {
public:
    static PreferencesManager& shared();

    explicit PreferencesManager(AppDatabase& database);
    ~PreferencesManager();
    PreferencesManager(const PreferencesManager&) = delete;
    PreferencesManager& operator=(const PreferencesManager&) = delete;

    std::optional<QString> getString(const QString& key);
    // These tell nobody; `postSettingDidChanged` does.
    void setString(const QString& key, const QString& value);
    void remove(const QString& key);

    /// For this process alone, when others have written into the database.
    void clearCache() { m_cache.clear(); }
    /// Makes every process read menus and preferences anew.
    void postSettingDidChanged();

private:
    AppDatabase& m_database;
    /// Also remembers that a key has no value.
    ReadCache<QString, std::optional<QString>> m_cache;
    DisposeBag m_disposeBag;
};
