#pragma once

#include "Platform/Base/Values/Value.h"

/// Property-list files with a dictionary at their root, as plugins read and change them. What fails
/// is logged and thrown in the words that plugins get.
class PropertyListFile {
public:
    explicit PropertyListFile(QString path)
        : m_path(std::move(path))
    {
    }

    Value read() const;
    /// As XML, whatever the file held before. Keys become text, and nulls are left out.
    void write(const Value& root) const;

    /// Bytes as Base64 and dates in ISO 8601, since Lua has neither.
    static Value forLua(const Value& stored);

private:
    const QString m_path;
};
