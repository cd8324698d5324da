#pragma once

/// Counts the SQL statements of this process, on database connections opened from now on.
class StatementCounter {
public:
    StatementCounter();
    ~StatementCounter();
    int count() const;
};
