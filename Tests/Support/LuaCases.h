#pragma once

#include <QString>

/// Adds a row with `code` and `result` for each case of a file below Tests: a title after "----",
/// Lua code, and after "-->" what it returns as JSON.
void addLuaCases(const QString& file);
