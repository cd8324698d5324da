#pragma once

#include "Core/Data/AppDatabase.h"

/// Builds the menus that everybody starts with from the template library. Each call is part of
/// the caller's transaction, but for `buildOnFirstUse`.
class FactoryMenus {
public:
    /// Fills a database that has never had menus.
    static void buildOnFirstUse(
        SQLite::Database& database, const AppDatabase::OpenWithAvailable& openWithAvailable);
    /// Makes the factory menus anew beside what the user has made.
    static void restore(
        SQLite::Database& database, const AppDatabase::OpenWithAvailable& openWithAvailable);
    /// Leads the templates for standard folders, and the items made from them, to the folders of
    /// this user. They have other names in each language, and users move them. Items that lead into
    /// one that isn't there follow.
    static void updateStandardFolders(SQLite::Database& database);
    /// Makes the items of a plugin's templates; answers their number.
    static int createPluginItems(SQLite::Database& database, const QString& pluginId, bool enabled);
};
