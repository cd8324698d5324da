#pragma once

#include <optional>
#include <QString>

/// Gives an item with all it holds to this user and group; an absent id stays as it is. No link is
/// followed. Answers 0, or errno when the item itself keeps its owner.
int changeOwner(const QString& path, std::optional<uint> user, std::optional<uint> group);
