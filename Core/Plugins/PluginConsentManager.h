#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <QList>
#include <QString>
#include <set>

class AppDatabase;

/// One answer of the user: a row of the table `plugin_consent`.
struct PluginConsent {
    QString pluginId;
    QString permission;
    bool allowed;
    /// Seconds since 1970.
    double askedAt;
};

/// What the user has allowed each plugin, and refused it. From any thread; a database that fails
/// gives no answers.
class PluginConsentManager {
public:
    static PluginConsentManager& shared();
    explicit PluginConsentManager(AppDatabase& database)
        : m_database(database)
    {
    }

    /// Nothing when the user hasn't been asked.
    std::optional<bool> consent(const QString& pluginId, const QString& permission);
    void setConsent(const QString& pluginId, const QString& permission, bool allowed);
    void revoke(const QString& pluginId, const QString& permission);
    void revokeAll(const QString& pluginId);
    /// Straight from the database.
    QList<PluginConsent> consents(const QString& pluginId);
    /// Forgets what is in memory only.
    void clearCache(const QString& pluginId);

private:
    /// The answers of one plugin by permission.
    struct Answers {
        std::map<QString, bool> known;
        // Rows that couldn't be deleted: their answers no longer count.
        std::set<QString> revoked;
        bool areAllRevoked = false;

        bool isRevoked(const QString& permission) const;
    };
    /// Answers whether the rows are gone.
    bool deleteRows(const char* sql, const auto&... values);

    AppDatabase& m_database;
    std::mutex m_mutex;
    std::map<QString, Answers> m_answers;
    /// Counts the changes, so that an answer read before one isn't kept after it.
    int m_changes = 0;
};
