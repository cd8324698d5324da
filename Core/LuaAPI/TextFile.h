#pragma once

#include "Platform/Base/Files/Files.h"

/// Text files as plugins read them.
class TextFile {
public:
    /// Nothing when the bytes aren't UTF-8. Throws a FileError when the file can't be read.
    static std::optional<QString> read(const QString& path)
    {
        const auto bytes = Files::contents(path);
        return bytes.isValidUtf8() ? std::optional(QString::fromUtf8(bytes)) : std::nullopt;
    }
};
