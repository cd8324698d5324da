#include "Platform/Base/Files/LinkMaking.h"

#include "Platform/Base/Files/UnheldError.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

int makeLink(int folder, const char* name, const char* target, const std::function<void()>& finish)
{
    if (symlinkat(target, folder, name) == 0) {
        finish();
        return 0;
    }
    const int error = errno;
    // Servers that the file manager has opened show in place of a link the file behind it, and the
    // system takes that for a failure. Date and owner would be those of that file.
    struct stat shown;
    const bool isMade = error == EIO && fstatat(folder, name, &shown, AT_SYMLINK_NOFOLLOW) == 0;
    return isMade ? 0 : unheldError(error);
}
