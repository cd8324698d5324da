#pragma once

#include "Core/Data/MenuTemplate.h"

class AppDatabase;

/// The store of the template library. Reading never throws: a failure is logged and gives nothing.
class MenuTemplateManager {
public:
    using Templates = QList<std::shared_ptr<MenuTemplate>>;

    static MenuTemplateManager& shared();

    explicit MenuTemplateManager(AppDatabase& database);

    /// By group and place.
    Templates fetchAll() const;
    /// Null when there is none.
    std::shared_ptr<MenuTemplate> fetch(qint64 id) const;
    /// `category` is the raw value of a MenuGroup.
    Templates fetch(const QString& category) const;
    Templates fetchPlugin(const QString& pluginId) const;

    /// Part of the caller's transaction. An entry that the plugin had before keeps its times and
    /// its id, by which its menu items find it.
    static void replacePluginTemplates(
        SQLite::Database& database, const QString& pluginId, const Templates& templates);
    void remove(qint64 id);

private:
    AppDatabase& m_database;
};
