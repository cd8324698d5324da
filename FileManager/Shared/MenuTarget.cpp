/*
 * Adds one address to a target's list, without the part that it shares with the folder it lies in.
 */
#include "FileManager/Shared/MenuTarget.h"

void MenuTarget::add(const std::string& address, bool isFolder)
{
    // The slash keeps neighbours apart: with the folder "a", "a/b" is shortened to "b" but "ab/c"
    // stays whole.
    const auto inside = folder.ends_with('/') ? folder : folder + '/';
    if (!files.empty())
        files += '\n';
    files.append(address, address.starts_with(inside) ? inside.size() : 0);
    if (isFolder && !files.ends_with('/'))
        files += '/';
}
