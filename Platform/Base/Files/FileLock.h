#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <chrono>
#include <QString>

/// Keeps other processes and threads that lock the same file waiting, as long as it lives. The
/// file is made when it is missing and stays.
class FileLock {
public:
    /// Waits for its turn; throws a FileError when the file can't be made.
    explicit FileLock(const QString& file);
    /// Throws also when the others take longer than this: one of them may hang.
    FileLock(const QString& file, std::chrono::milliseconds limit);

private:
    FileDescriptor m_file;
};
