/*
 * Answers whether a plugin may use a permission from memory first, then from the table
 * `plugin_consent`, and puts new answers in both. Taking an answer back deletes its row; where
 * that fails, a mark in `m_revoked` hides it, so `consent()` and `consents()` both go through
 * `isRevoked()`. `m_withdrawn` lives in memory alone: `revoke()` adds to it, `setConsent()` and
 * `revokeAll()` take from it. `m_mutex` guards these two sets and isn't recursive, so nothing that
 * locks it may be called while it is held.
 */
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

bool PluginConsentManager::isRevoked(const Question& question) const
{
    // An answer in memory beats a mark, since revoking empties the memory and what is there has
    // been given afterwards. Without this, a permission allowed again after a failed deletion
    // would be missing from `consents()`.
    if (m_answers.contains(question))
        return false;
    std::scoped_lock lock(m_mutex);
    return m_revoked.contains(question) || m_revoked.contains({ question.first, {} });
}

std::optional<bool> PluginConsentManager::consent(
    const QString& pluginId, const QString& permission)
{
    const Question question(pluginId, permission);
    const auto read = [&]() -> std::optional<bool> {
        // Comes before the query: a row that couldn't be deleted would bring the old answer back.
        if (isRevoked(question))
            return std::nullopt;
        return m_database.read([&](SQLite::Database& database) {
            return Sql::firstValue<bool>(Sql::statement(database,
                "SELECT allowed FROM plugin_consent WHERE pluginId = ? AND permission = ?",
                pluginId, permission));
        });
    };
    try {
        return m_answers.value(question, read);
    } catch (const AppError&) {
        return std::nullopt;
    }
}

void PluginConsentManager::setConsent(
    const QString& pluginId, const QString& permission, bool allowed)
{
    try {
        m_database.write([&](SQLite::Database& database) {
            // The clock counts milliseconds, the column seconds with their fraction: 1500 is
            // stored as 1.5.
            Sql::execute(database,
                "INSERT OR REPLACE INTO plugin_consent (pluginId, permission, allowed, askedAt)"
                " VALUES (?, ?, ?, ?)",
                pluginId, permission, allowed, QDateTime::currentMSecsSinceEpoch() / 1000.0);
        });
    } catch (const AppError&) {
        // The answer still holds until the program ends.
    }
    m_answers.setValue({ pluginId, permission }, allowed);
    std::scoped_lock lock(m_mutex);
    // A fresh answer, yes or no, ends the withdrawal.
    m_withdrawn.erase({ pluginId, permission });
}

bool PluginConsentManager::isWithdrawn(const QString& pluginId, const QString& permission) const
{
    std::scoped_lock lock(m_mutex);
    return m_withdrawn.contains({ pluginId, permission });
}

void PluginConsentManager::withdraw(const Question& question)
{
    std::scoped_lock lock(m_mutex);
    m_withdrawn.insert(question);
}

void PluginConsentManager::keepRevoked(const Question& question)
{
    std::scoped_lock lock(m_mutex);
    m_revoked.insert(question);
}

// A DELETE that matches no row succeeds, so true means that none is left, not that there was one.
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

bool PluginConsentManager::revoke(const QString& pluginId, const QString& permission)
{
    const bool isDeleted = deleteRows(
        "DELETE FROM plugin_consent WHERE pluginId = ? AND permission = ?", pluginId, permission);
    // The mark has to stand before the answer leaves the memory. Otherwise another thread could
    // read the surviving row in between and put it back.
    if (!isDeleted)
        keepRevoked({ pluginId, permission });
    m_answers.remove({ pluginId, permission });
    withdraw({ pluginId, permission });
    return isDeleted;
}

bool PluginConsentManager::revokeAll(const QString& pluginId)
{
    const bool isDeleted = deleteRows("DELETE FROM plugin_consent WHERE pluginId = ?", pluginId);
    if (!isDeleted)
        keepRevoked({ pluginId, {} });
    clearCache(pluginId);
    // Locked only now, because `keepRevoked()` takes the same mutex. Without withdrawals the
    // plugin counts as new, unlike after `revoke()`.
    std::scoped_lock lock(m_mutex);
    std::erase_if(
        m_withdrawn, [&](const Question& question) { return question.first == pluginId; });
    return isDeleted;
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
    consents.removeIf([&](const PluginConsent& consent) {
        return isRevoked({ pluginId, consent.permission });
    });
    return consents;
}

QSet<QString> PluginConsentManager::refused(const QString& pluginId)
{
    QSet<QString> permissions;
    // A permission without an answer isn't in the set: unasked is not refused.
    for (const auto& consent : consents(pluginId)) {
        if (!consent.allowed)
            permissions.insert(consent.permission);
    }
    return permissions;
}

// The marks in `m_revoked` stay, so rows that couldn't be deleted remain hidden.
void PluginConsentManager::clearCache(const QString& pluginId)
{
    m_answers.removeIf([&](const Question& question) { return question.first == pluginId; });
}

void PluginConsentManager::clearCache()
{
    {
        // The marks belong to rows of the old database and would hide valid answers in the new
        // one.
        std::scoped_lock lock(m_mutex);
        m_revoked.clear();
    }
    m_answers.clear();
}
