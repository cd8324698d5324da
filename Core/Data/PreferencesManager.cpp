/*
 * Reads and writes preference texts in a database table, with a cache in front of it. A read hands
 * the cache a function that asks the database; a write changes both. Two notifications clear the
 * cache, so that values written elsewhere are seen at the next read. Database errors end here:
 * they are logged, and failed writes are also announced within the process.
 */
#include "Core/Data/PreferencesManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"

namespace {

void tellNotStored(const std::exception& error)
{
    // The text is taken out first, as the exception may be gone when the main queue runs this.
    MainQueue::post([reason = errorText(error)] {
        NotificationCenter::shared().post(Notifications::settingWasNotStored, reason);
    });
}

}

PreferencesManager& PreferencesManager::shared()
{
    // Never deleted, so it can still be used while static objects are destroyed at exit.
    static auto* preferences = new PreferencesManager(AppDatabase::shared());
    return *preferences;
}

PreferencesManager::PreferencesManager(AppDatabase& database)
    : m_database(database)
{
    // It holds `this`; the bag is the last member and so is destroyed before the cache.
    const auto forget = [this](const Notification&) { clearCache(); };
    DistributedNotificationCenter::shared()
        .observe(Notifications::settingDidChanged, forget)
        .disposedBy(m_disposeBag);
    // It arrives before the other one.
    NotificationCenter::shared()
        .observe(Notifications::settingDidRestore, forget)
        .disposedBy(m_disposeBag);
}

PreferencesManager::~PreferencesManager() = default;

std::optional<QString> PreferencesManager::getString(const QString& key)
{
    const auto read = [&] {
        return m_database.read([&](SQLite::Database& database) {
            return Sql::firstValue<QString>(
                Sql::statement(database, "SELECT value FROM preferences WHERE key = ?", key));
        });
    };
    try {
        // A failed read looks like a missing key to the caller, so Preference::value gives the
        // standard.
        return *m_cache.value(key, read);
    } catch (const std::exception& error) {
        Log::error("[PreferencesManager] Failed to read '", key, "': ", error);
        return std::nullopt;
    }
}

void PreferencesManager::setString(const QString& key, const QString& value)
{
    // Cached first, so readers here get the new value while the write runs. If that fails, the
    // entry is dropped and the next read asks the database again.
    m_cache.setValue(key, value);
    try {
        m_database.write([&](SQLite::Database& database) {
            Sql::execute(database, "INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)",
                key, value);
        });
    } catch (const std::exception& error) {
        Log::error("[PreferencesManager] Failed to set '", key, "': ", error);
        m_cache.remove(key);
        tellNotStored(error);
    }
}

void PreferencesManager::remove(const QString& key)
{
    try {
        m_database.write([&](SQLite::Database& database) {
            Sql::execute(database, "DELETE FROM preferences WHERE key = ?", key);
        });
        // Only after the deletion: a read in between could cache the old value again, and a failed
        // deletion leaves the cache as it was.
        m_cache.remove(key);
        Log::info("[PreferencesManager] Removed: ", key);
    } catch (const std::exception& error) {
        Log::error("[PreferencesManager] Failed to remove '", key, "': ", error);
        tellNotStored(error);
    }
}

void PreferencesManager::postSettingDidChanged()
{
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
}
