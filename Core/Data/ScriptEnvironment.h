#pragma once

#include "Core/Data/ShellEnvironment.h"

/// The variables of a script item. A search path alone is stored without its name; anything more is
/// stored as it was written, with `NAME=value` on each line.
class ScriptEnvironment {
public:
    explicit ScriptEnvironment(const std::optional<QString>& stored);
    /// What is stored for these lines.
    static std::optional<QString> stored(const QString& lines);

    /// As people write and read them.
    QString lines() const { return m_lines.trimmed(); }
    /// Folders that go in front of the search path; empty without any.
    QString searchPath() const;
    /// All variables but the search path.
    ShellEnvironment::Variables others() const;

private:
    ShellEnvironment::Variables variables() const;

    QString m_lines;
};
