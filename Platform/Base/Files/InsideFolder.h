#pragma once

#include <filesystem>
#include <QStringList>

/// Does the path lead into the folder, or to the folder itself, with every link followed, also
/// where it is mounted a second time? What is missing counts by its name, also behind a link. Never
/// for an empty path or links in a circle.
bool isInside(const QString& path, const QString& folder);

/// For names from the disk, which may be no valid text.
bool isInside(const std::filesystem::path& path, const std::filesystem::path& folder);

/// The links in the folder that lead out of it, by their paths from there.
QStringList linksToOutside(const QString& folder);
