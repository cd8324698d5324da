#pragma once

#include "Core/Lua/LuaResult.h"

/// What plugins hear of a command that has ended: `code`, `stdout` and `stderr`. An output that
/// isn't UTF-8 is missing here and empty in the table; a failure behind the table tells of it.
inline LuaResult shellAnswer(
    qint64 code, const std::optional<QString>& output, const std::optional<QString>& errors)
{
    const auto table = Value::dictionary({ { "code", code },
        { "stdout", output.value_or(QString()) }, { "stderr", errors.value_or(QString()) } });
    // -1 is a command that didn't run to its end; its output may be missing.
    if (code == -1 || (output && errors))
        return table;
    return LuaResult::failure("The output isn't text in UTF-8. The command can write it to a file",
        LuaErrorCode::OperationFailed, table);
}
