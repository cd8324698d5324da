#pragma once

#include <SQLiteCpp/Database.h>

/// How SQLite keeps a change whole, on all kinds of disks.
namespace DatabaseJournal {

/// For how many milliseconds a connection waits for others that write.
constexpr int busyTimeout = 5000;

/// With a log, readers needn't wait for those who write. But it comes with memory that all share,
/// which some disks refuse.
void set(SQLite::Database& database, bool canHaveLog);

/// From now on SQLite takes a quota that is used up for a full disk, which it is to the user.
void reportFullQuota();

}
