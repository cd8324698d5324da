#pragma once

#include <QString>

namespace SQLite {
class Database;
}

/// Changes with everything in the tables, but not with what this computer remembers of its backups,
/// nor with its answer to unsigned plugins, which restores leave alone. Nor does it with the
/// numbers of menu items: a restore gives all of them new ones.
QString databaseDigest(SQLite::Database& database);
