#pragma once

#include "Platform/Base/Values/ReadCache.h"

#include <mutex>
#include <optional>
#include <QList>
#include <QSet>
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
    /// The permissions for which the user has said no.
    QSet<QString> refused(const QString& pluginId);
    /// False when it couldn't be stored and holds only until the program ends.
    bool revoke(const QString& pluginId, const QString& permission);
    /// In the same way. The plugin asks for everything as if it were new.
    bool revokeAll(const QString& pluginId);
    /// Since the user has taken this one permission back, nobody has asked for it. Only an action
    /// of the plugin does, not what it does by itself.
    bool isWithdrawn(const QString& pluginId, const QString& permission) const;
    /// Straight from the database.
    QList<PluginConsent> consents(const QString& pluginId);
    /// Forgets what is in memory only.
    void clearCache(const QString& pluginId);
    /// The same for all plugins, after the database has been replaced.
    void clearCache();

private:
    /// Plugin and permission.
    using Question = std::pair<QString, QString>;

    bool isRevoked(const Question& question) const;
    void withdraw(const Question& question);
    void keepRevoked(const Question& question);
    /// Answers whether the rows are gone.
    bool deleteRows(const char* sql, const auto&... values);

    AppDatabase& m_database;
    ReadCache<Question, bool> m_answers;
    mutable std::mutex m_mutex;
    /// Rows that couldn't be deleted: their answers no longer count. Without a permission, all of
    /// the plugin.
    std::set<Question> m_revoked;
    /// In the same way.
    std::set<Question> m_withdrawn;
};
