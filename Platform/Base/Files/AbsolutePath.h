#pragma once

#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cstdlib>
#include <memory>
#include <QDir>
#include <QFileInfo>

/// The same item by a path from the root. A ".." stays: behind a link it leads elsewhere than its
/// place in the text.
inline QString absolutePath(const QString& path)
{
    return path.startsWith('/') ? path : QDir::currentPath() + '/' + path;
}

/// What lies behind all links, by the one path that has none in it. The same path when it leads
/// nowhere.
inline QString behindLinks(const QString& path)
{
    const std::unique_ptr<char, void (*)(void*)> found(
        ::realpath(pathBytes(path).constData(), nullptr), std::free);
    return found ? pathText(found.get()) : path;
}

/// The item itself, be it a link, by the one path that has no links on the way to it.
inline QString placeOf(const QString& path)
{
    const QFileInfo item(absolutePath(path));
    return joinedPath(behindLinks(item.path()), item.fileName());
}
