#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

/// Does a program mount the disk of this open file or folder? So many servers and encrypted folders
/// are reached.
bool isMountedByProgram(int item);

/// Closes a file that was written, by its name in an open folder. False, with errno set, when its
/// disk hasn't taken all of it. Some programs that mount a server hear of that only now, and tell
/// nobody.
bool closeWritten(FileDescriptor& file, int folder, const char* name, bool isMounted);
inline bool closeWritten(FileDescriptor& file, int folder, const char* name)
{
    return closeWritten(file, folder, name, isMountedByProgram(file.number()));
}
