#pragma once

#include <QString>

/// An item in a folder, with one slash between them; a folder without a name is the working one.
inline QString joinedPath(const QString& folder, const QString& name)
{
    return folder.isEmpty() || folder.endsWith('/') ? folder + name : folder + '/' + name;
}

/// The item itself: a slash at its end would lead through a link.
inline QString withoutLastSlash(QString path)
{
    while (path.size() > 1 && path.endsWith('/'))
        path.chop(1);
    return path;
}
