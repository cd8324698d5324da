#include "Core/Plugins/PluginConsentManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Log.h"

#include <QDateTime>

PluginConsentManager& PluginConsentManager::shared()
{
    // Never destroyed: plugins may still ask while the process exits.
    static auto* manager = new PluginConsentManager(AppDatabase::shared());
    return *manager;
}

bool PluginConsentManager::Answers::isRevoked(const QString& permission) const
{
    return !known.contains(permission) && (areAllRevoked || revoked.contains(permission));
}

std::optional<bool> PluginConsentManager::consent(
    const QString& pluginId, const QString& permission)
{
    std::unique_lock lock(m_mutex);
    const auto& answers = m_answers[pluginId];
    if (const auto known = answers.known.find(permission); known != answers.known.end())
        return known->second;
    if (answers.isRevoked(permission))
        return std::nullopt;
    const int changes = m_changes;
    lock.unlock();

    std::optional<bool> allowed;
    try {
        m_database.read([&](SQLite::Database& database) {
            auto row = Sql::statement(database,
                "SELECT allowed FROM plugin_consent WHERE pluginId = ? AND permission = ?",
                pluginId, permission);
            if (row.executeStep())
                allowed = Sql::value<bool>(row, 0);
        });
    } catch (const AppError&) {
        return std::nullopt;
    }

    lock.lock();
    if (allowed && changes == m_changes)
        m_answers[pluginId].known[permission] = *allowed;
    return allowed;
}

void PluginConsentManager::setConsent(
    const QString& pluginId, const QString& permission, bool allowed)
{
    try {
        m_database.write([&](SQLite::Database& database) {
            Sql::execute(database,
                "INSERT OR REPLACE INTO plugin_consent (pluginId, permission, allowed, askedAt)"
                " VALUES (?, ?, ?, ?)",
                pluginId, permission, allowed, QDateTime::currentMSecsSinceEpoch() / 1000.0);
        });
    } catch (const AppError&) {
        // The answer still holds until the program ends.
    }
    std::scoped_lock lock(m_mutex);
    ++m_changes;
    m_answers[pluginId].known[permission] = allowed;
}

bool PluginConsentManager::deleteRows(const char* sql, const auto&... values)
{
    try {
        m_database.write(
            [&](SQLite::Database& database) { Sql::execute(database, sql, values...); });
        return true;
    } catch (const AppError& error) {
        Log::error("[PluginConsentManager] Revoked consent stays in the database: ", error);
        return false;
    }
}

void PluginConsentManager::revoke(const QString& pluginId, const QString& permission)
{
    const bool isDeleted = deleteRows(
        "DELETE FROM plugin_consent WHERE pluginId = ? AND permission = ?", pluginId, permission);
    std::scoped_lock lock(m_mutex);
    ++m_changes;
    auto& answers = m_answers[pluginId];
    answers.known.erase(permission);
    if (!isDeleted)
        answers.revoked.insert(permission);
}

void PluginConsentManager::revokeAll(const QString& pluginId)
{
    const bool isDeleted = deleteRows("DELETE FROM plugin_consent WHERE pluginId = ?", pluginId);
    std::scoped_lock lock(m_mutex);
    ++m_changes;
    auto& answers = m_answers[pluginId];
    answers.known.clear();
    if (!isDeleted)
        answers.areAllRevoked = true;
}

QList<PluginConsent> PluginConsentManager::consents(const QString& pluginId)
{
    QList<PluginConsent> consents;
    try {
        m_database.read([&](SQLite::Database& database) {
            auto row = Sql::statement(database,
                "SELECT permission, allowed, askedAt FROM plugin_consent WHERE pluginId = ?",
                pluginId);
            while (row.executeStep()) {
                consents.append({ pluginId, Sql::value<QString>(row, 0), Sql::value<bool>(row, 1),
                    Sql::value<double>(row, 2) });
            }
        });
    } catch (const AppError&) {
        return {};
    }
    std::scoped_lock lock(m_mutex);
    const auto& answers = m_answers[pluginId];
    consents.removeIf(
        [&](const PluginConsent& consent) { return answers.isRevoked(consent.permission); });
    return consents;
}

void PluginConsentManager::clearCache(const QString& pluginId)
{
    std::scoped_lock lock(m_mutex);
    ++m_changes;
    m_answers[pluginId].known.clear();
}
