/*
 * Counts SQL statements through an SQLite extension that puts a trace on each connection as it
 * opens. All traces add to one atomic number for the process.
 */
#include "Tests/Support/StatementCounter.h"

#include <atomic>
#include <sqlite3.h>

namespace {

std::atomic<int> s_statements = 0;

int followConnection(sqlite3* database, char**, const sqlite3_api_routines*)
{
    return sqlite3_trace_v2(
        database, SQLITE_TRACE_STMT,
        [](unsigned, void*, void*, void*) {
            ++s_statements;
            return 0;
        },
        nullptr);
}

// SQLite takes the entry point as a function without parameters, yet calls it with the three of
// followConnection().
void (*const extension)() = reinterpret_cast<void (*)()>(followConnection);

}

StatementCounter::StatementCounter()
{
    // The number is shared, so a second counter would also reset the first.
    s_statements = 0;
    sqlite3_auto_extension(extension);
}

StatementCounter::~StatementCounter() { sqlite3_cancel_auto_extension(extension); }

int StatementCounter::count() const { return s_statements; }
