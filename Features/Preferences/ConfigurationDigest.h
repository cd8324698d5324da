#pragma once

#include <QString>

namespace SQLite {
class Database;
}

/// Changes with everything that a backup holds: the database and what is in these folders. It says
/// nothing about other computers, where the same menus have another one.
QString configurationDigest(const QStringList& folders);
/// The same for a configuration that isn't in use.
QString configurationDigest(SQLite::Database& database, const QStringList& folders);
