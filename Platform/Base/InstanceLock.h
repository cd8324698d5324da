#pragma once

#include <optional>
#include <QString>

/// Held by the one running copy of a program, for as long as its process lives.
class InstanceLock {
public:
    /// Nothing when another process has it.
    static std::optional<InstanceLock> take(const QString& path);

    InstanceLock(InstanceLock&& other) noexcept;
    InstanceLock& operator=(InstanceLock&&) = delete;
    ~InstanceLock();

private:
    explicit InstanceLock(int file)
        : m_file(file)
    {
    }

    int m_file;
};
