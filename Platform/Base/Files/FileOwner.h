#pragma once

#include <optional>
#include <QString>

/// Gives an item with all it holds to this user and group; an absent id stays as it is. No link is
/// followed. Answers 0, or errno when the item itself keeps its owner.
int changeOwner(const QString& path, std::optional<uint> user, std::optional<uint> group);

/// Gives an open file or folder this owner and these rights, as far as its disk keeps any: on some
/// all files belong to one user. What runs with its owner's rights loses them with that owner.
void setOwnerAndMode(int file, uint user, uint group, int mode);
