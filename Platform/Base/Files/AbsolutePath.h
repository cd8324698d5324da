#pragma once

#include <QDir>

/// The same item by a path from the root. A ".." stays: behind a link it leads elsewhere than its
/// place in the text.
inline QString absolutePath(const QString& path)
{
    return path.startsWith('/') ? path : QDir::currentPath() + '/' + path;
}
