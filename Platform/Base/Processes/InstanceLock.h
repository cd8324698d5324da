#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <optional>
#include <QString>

/// Held by the one running copy of a program, for as long as its process lives.
class InstanceLock {
public:
    /// Nothing when another process has it.
    static std::optional<InstanceLock> take(const QString& path);
    InstanceLock(InstanceLock&&) = default;
    ~InstanceLock();

private:
    explicit InstanceLock(FileDescriptor file)
        : m_file(std::move(file))
    {
    }

    FileDescriptor m_file;
};
