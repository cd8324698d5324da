/*
 * Resolves both paths link by link, whether or not the items exist, and compares the results part
 * by part. Only when the names don't match and the outer path is a folder does it read the mount
 * table, to compare where both lie on their disks. The listing of links that lead out asks the
 * same question for each link it finds.
 */
#include "Platform/Base/Files/InsideFolder.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/MountTable.h"
#include "Platform/Base/Files/PathBytes.h"

#include <algorithm>

namespace {

namespace fs = std::filesystem;

/// As many as the system follows.
constexpr int mostLinks = 40;

/// Goes on from the place along the path. False when there are too many links.
bool follow(const fs::path& path, fs::path& place, int& links)
{
    for (const auto& part : path) {
        if (part.empty() || part == ".")
            continue;
        if (part == "..") {
            place = place.parent_path();
            continue;
        }
        // The place stays at the link's own folder until the target is followed, so a relative
        // target goes on from there. An absolute one replaces the place: with /a/l leading to /b,
        // /a/l/c becomes /b/c.
        const auto next = place / part;
        std::error_code error;
        const auto target = fs::read_symlink(next, error);
        if (error)
            place = next;
        else if (++links > mostLinks || !follow(target, place, links))
            return false;
    }
    return true;
}

/// Where the path leads, whether or not something is there.
std::optional<fs::path> resolved(const fs::path& path)
{
    fs::path place;
    // One count for all levels of the recursion, so that a circle of links comes to an end.
    int links = 0;
    if (path.empty() || !follow(fs::absolute(path), place, links))
        return std::nullopt;
    return place;
}

fs::path systemPath(const QString& path) { return pathBytes(path).toStdString(); }

}

bool isInside(const QString& path, const QString& folder)
{
    return isInside(systemPath(path), systemPath(folder));
}

bool isInside(const fs::path& path, const fs::path& folder)
{
    const auto inner = resolved(path);
    const auto outer = resolved(folder);
    if (!inner || !outer)
        return false;
    if (std::ranges::mismatch(*outer, *inner).in1 == outer->end())
        return true;
    // Reading the mounts takes longer than all the rest, and files hold nothing.
    std::error_code error;
    if (!fs::is_directory(*outer, error))
        return false;
    const auto mounts = Files::contents("/proc/self/mountinfo");
    const auto placeOf = [&](const fs::path& place) {
        return MountTable::placeOnDisk(pathText(place.c_str()), mounts);
    };
    // The added slashes keep 8:1/ab out of 8:1/a and let a folder count as inside itself.
    return (placeOf(*inner) + '/').startsWith(placeOf(*outer) + '/');
}

QStringList linksToOutside(const QString& folder)
{
    const auto top = systemPath(folder);
    QStringList links;
    for (const auto& item : fs::recursive_directory_iterator(top)) {
        if (item.is_symlink() && !isInside(item.path(), top))
            links.append(pathText(item.path().lexically_relative(top).c_str()));
    }
    return links;
}
