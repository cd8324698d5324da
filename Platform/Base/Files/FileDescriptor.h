#pragma once

#include <unistd.h>
#include <utility>

/// An open file of the system, closed with this object. Negative when nothing is open.
class FileDescriptor {
public:
    FileDescriptor() = default;
    explicit FileDescriptor(int number)
        : m_number(number)
    {
    }
    FileDescriptor(FileDescriptor&& other) noexcept
        : m_number(other.release())
    {
    }
    FileDescriptor& operator=(FileDescriptor&& other) noexcept
    {
        if (this != &other) {
            close();
            m_number = other.release();
        }
        return *this;
    }
    ~FileDescriptor() { close(); }

    int number() const { return m_number; }
    explicit operator bool() const { return m_number >= 0; }

    /// Writes all of the bytes; false, with errno set, when that fails.
    bool write(const char* bytes, size_t count) const
    {
        while (count > 0) {
            const auto written = ::write(m_number, bytes, count);
            if (written < 0)
                return false;
            bytes += written;
            count -= size_t(written);
        }
        return true;
    }

    /// The caller closes it from now on.
    int release() { return std::exchange(m_number, -1); }
    /// False, with errno set, when something that was written hasn't reached its disk.
    bool close() { return m_number < 0 || ::close(release()) == 0; }

private:
    int m_number = -1;
};
