#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cstdio>
#include <sysexits.h>

/// `chflags hidden|nohidden PATH`: what the root helper runs to hide an item or show it again.
int main(int argc, char** argv)
{
    const QByteArray flag = argc == 3 ? argv[1] : "";
    if (flag != "hidden" && flag != "nohidden") {
        std::fputs("usage: chflags hidden|nohidden PATH\n", stderr);
        return 1;
    }
    try {
        setHiddenItem(pathText(argv[2]), flag == "hidden");
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", errorText(error).toUtf8().constData());
        const auto* file = dynamic_cast<const FileError*>(&error);
        const bool isRefused = file
            && (file->code() == FileError::ReadNoPermission
                || file->code() == FileError::WriteNoPermission);
        return isRefused ? EX_NOPERM : 1;
    }
}
