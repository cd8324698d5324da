#pragma once

#include <QString>

/// An item in a folder, with one slash between them; a folder without a name is the working one.
inline QString joinedPath(const QString& folder, const QString& name)
{
    return folder.isEmpty() || folder.endsWith('/') ? folder + name : folder + '/' + name;
}
