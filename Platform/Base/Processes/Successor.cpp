#include "Platform/Base/Processes/Successor.h"

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cerrno>
#include <fcntl.h>
#include <spawn.h>
#include <vector>

namespace {

/// Our end of the pipe on which the successor waits.
FileDescriptor heldUntilTheEnd;

}

void startAfterThisProcess(const QString& program, const QStringList& arguments)
{
    // The child reads until the pipe's other end is closed, and only this process holds that.
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        throw FileError::fromSystem(FileError::Access::Reading, errno, program);
    const FileDescriptor reading(ends[0]);
    heldUntilTheEnd = FileDescriptor(ends[1]);

    QList<QByteArray> words { "/bin/sh", "-c", "read end; exec \"$0\" \"$@\" </dev/null" };
    for (const auto& word : QStringList(program) + arguments)
        words.append(textBytes(word));
    std::vector<char*> pointers;
    for (auto& word : words)
        pointers.push_back(word.data());
    pointers.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, reading.number(), STDIN_FILENO);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    pid_t child = 0;
    const int error = posix_spawn(&child, "/bin/sh", &files, &attributes, pointers.data(), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    if (error != 0)
        throw FileError::fromSystem(FileError::Access::Reading, error, program);
}

void letSuccessorStart() { heldUntilTheEnd.close(); }
