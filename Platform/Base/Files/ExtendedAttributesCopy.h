#pragma once

#include <array>
#include <QByteArray>
#include <sys/xattr.h>

/// Gives an open file the small named values of another. Not every file system keeps them; then the
/// copy is complete without. The system's own say above all who else may use the file.
enum class SystemAttributes { Copied, LeftOut };
inline void copyExtendedAttributes(
    int source, int destination, SystemAttributes ofSystem = SystemAttributes::Copied)
{
    std::array<char, 64 * 1024> list;
    const auto length = flistxattr(source, list.data(), list.size());
    for (const char* name = list.data(); name < list.data() + length; name += qstrlen(name) + 1) {
        if (ofSystem == SystemAttributes::LeftOut && qstrncmp(name, "system.", 7) == 0)
            continue;
        std::array<char, 64 * 1024> value;
        const auto size = fgetxattr(source, name, value.data(), value.size());
        if (size >= 0)
            fsetxattr(destination, name, value.data(), size, 0);
    }
}
