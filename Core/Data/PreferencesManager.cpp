#include "Core/Data/PreferencesManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Log.h"

namespace {

const QString finderSyncKey = QStringLiteral("finder.syncEnabled");
const QString externalDevicesKey = QStringLiteral("devices.external.enabled");
const QString launchAtLoginKey = QStringLiteral("app.launchAtLogin");
const QString statusBarIconKey = QStringLiteral("app.showStatusBarIcon");
const QString logLevelKey = QStringLiteral("logging.level");

/// The place of errors, warnings and information in `logLevels`.
constexpr int defaultLogLevel = 3;

QString stored(bool value) { return value ? QStringLiteral("1") : QStringLiteral("0"); }

}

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

bool PreferencesManager::getBool(const QString& key, bool defaultValue)
{
    const auto text = getString(key);
    return text ? *text == "1" || text->compare("true", Qt::CaseInsensitive) == 0 : defaultValue;
}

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

void PreferencesManager::setBool(const QString& key, bool value) { setString(key, stored(value)); }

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

void PreferencesManager::setAndPost(const QString& key, const QString& value)
{
    setString(key, value);
    postSettingDidChanged();
}

bool PreferencesManager::finderSyncEnabled() { return getBool(finderSyncKey, true); }
void PreferencesManager::setFinderSyncEnabled(bool enabled)
{
    setAndPost(finderSyncKey, stored(enabled));
}

bool PreferencesManager::externalDevicesEnabled() { return getBool(externalDevicesKey, false); }
void PreferencesManager::setExternalDevicesEnabled(bool enabled)
{
    setAndPost(externalDevicesKey, stored(enabled));
}

bool PreferencesManager::launchAtLogin() { return getBool(launchAtLoginKey, true); }
void PreferencesManager::setLaunchAtLogin(bool enabled)
{
    setAndPost(launchAtLoginKey, stored(enabled));
}

bool PreferencesManager::showStatusBarIcon() { return getBool(statusBarIconKey, true); }
void PreferencesManager::setShowStatusBarIcon(bool shown)
{
    setAndPost(statusBarIconKey, stored(shown));
}

int PreferencesManager::logLevel()
{
    const auto text = getString(logLevelKey).value_or(QString());
    for (int index = 0; index < int(logLevels.size()); ++index) {
        if (text == QString::number(index))
            return logLevels[index];
    }
    return logLevels[defaultLogLevel];
}

void PreferencesManager::setLogLevel(int mask)
{
    const auto level = std::find(logLevels.begin(), logLevels.end(), mask);
    const auto index = level == logLevels.end() ? defaultLogLevel : int(level - logLevels.begin());
    setAndPost(logLevelKey, QString::number(index));
}

void PreferencesManager::postSettingDidChanged()
{
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
}
