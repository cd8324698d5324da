#pragma once

#include <optional>
#include <QString>

/// Text files as plugins read them.
class TextFile {
public:
    /// Nothing when the bytes aren't UTF-8, or hold zeros as after a crash. Throws a FileError when
    /// the file can't be read, which goes also for devices, pipes and what no plugin could hold.
    static std::optional<QString> read(const QString& path);
    /// The same without the byte-order mark that other programs begin data with.
    static std::optional<QString> readData(const QString& path);
};
