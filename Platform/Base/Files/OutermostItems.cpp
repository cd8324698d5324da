/*
 * Looks up the folders above each path in a set of all paths, from the top down, so that the first
 * hit is the outermost.
 */
#include "Platform/Base/Files/OutermostItems.h"

#include "Platform/Base/Files/Files.h"

#include <QSet>

QStringList outermostFolders(const QStringList& paths)
{
    const QSet<QString> items(paths.begin(), paths.end());
    const auto outermost = [&](const QString& path) {
        // For "/a/b/c" this tries "/a" and "/a/b", but neither the root nor the path itself.
        for (auto end = path.indexOf('/', 1); end > 0; end = path.indexOf('/', end + 1)) {
            const auto folder = path.left(end);
            if (items.contains(folder) && !Files::isLink(folder))
                return folder;
        }
        return path;
    };
    QStringList folders;
    for (const auto& path : paths)
        folders.append(outermost(path));
    return folders;
}

QStringList outermostItems(const QStringList& paths)
{
    auto items = outermostFolders(paths);
    items.removeDuplicates();
    return items;
}
