#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <optional>
#include <QString>

/// Which file it is, whatever it is called and wherever it is mounted.
struct FileIdentity {
    dev_t device;
    ino_t inode;

    bool operator==(const FileIdentity&) const = default;
    /// Links are followed; none when there is no such file.
    static std::optional<FileIdentity> of(const QString& path);
};

/// Another running program, held so that its number can't pass to a later one unnoticed.
class PeerProcess {
public:
    /// None when it has ended or its program can't be looked at.
    static std::optional<PeerProcess> find(pid_t number);

    /// The file that it runs.
    const FileIdentity& executable() const { return m_executable; }
    /// Does it see the same process numbers as we do? Root of a name space of its own can name any
    /// other process there as the sender of a message.
    bool sharesOurProcessNumbers() const { return m_sharesOurProcessNumbers; }
    bool isRunning() const;

private:
    PeerProcess(FileDescriptor handle, FileIdentity executable, bool sharesOurProcessNumbers);

    FileDescriptor m_handle;
    FileIdentity m_executable;
    bool m_sharesOurProcessNumbers;
};
