#include "Core/Data/PreferencesManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Log.h"

PreferencesManager& PreferencesManager::shared()
{
    static auto* preferences = new PreferencesManager(AppDatabase::shared());
    return *preferences;
}

PreferencesManager::PreferencesManager(AppDatabase& database)
    : m_database(database)
    , m_observation(DistributedNotificationCenter::shared().observe(
          Notifications::settingDidChanged, [this](const Notification&) {
              std::scoped_lock lock(m_mutex);
              m_cache.clear();
              ++m_changes;
          }))
{
}

PreferencesManager::~PreferencesManager() { m_observation.dispose(); }

std::optional<QString> PreferencesManager::getString(const QString& key)
{
    quint64 changesBefore;
    {
        std::scoped_lock lock(m_mutex);
        const auto known = m_cache.constFind(key);
        if (known != m_cache.constEnd())
            return *known;
        changesBefore = m_changes;
    }

    std::optional<QString> value;
    try {
        value = m_database.read([&](SQLite::Database& database) -> std::optional<QString> {
            auto row = Sql::statement(database, "SELECT value FROM preferences WHERE key = ?", key);
            return row.executeStep() ? std::optional(Sql::value<QString>(row, 0)) : std::nullopt;
        });
    } catch (const std::exception& error) {
        Log::error("[PreferencesManager] Failed to read '", key, "': ", error);
        return std::nullopt;
    }

    // What changed meanwhile is read again the next time.
    std::scoped_lock lock(m_mutex);
    if (m_changes == changesBefore)
        m_cache.insert(key, value);
    return value;
}

void PreferencesManager::setString(const QString& key, const QString& value)
{
    {
        std::scoped_lock lock(m_mutex);
        m_cache.insert(key, value);
        ++m_changes;
    }
    try {
        m_database.write([&](SQLite::Database& database) {
            Sql::execute(database, "INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)",
                key, value);
        });
    } catch (const std::exception& error) {
        Log::error("[PreferencesManager] Failed to set '", key, "': ", error);
    }
}

void PreferencesManager::remove(const QString& key)
{
    try {
        m_database.write([&](SQLite::Database& database) {
            Sql::execute(database, "DELETE FROM preferences WHERE key = ?", key);
        });
        std::scoped_lock lock(m_mutex);
        m_cache.remove(key);
        ++m_changes;
        Log::info("[PreferencesManager] Removed: ", key);
    } catch (const std::exception& error) {
        Log::error("[PreferencesManager] Failed to remove '", key, "': ", error);
    }
}

void PreferencesManager::postSettingDidChanged()
{
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
}
