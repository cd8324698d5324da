#pragma once

#include <optional>
#include <QString>

/// Gives an item with all it holds to this user and group; an absent id stays as it is. No link is
/// followed. Files with other names elsewhere, mounted disks and devices keep their owners. Answers
/// 0, or errno when the item itself does.
int changeOwner(const QString& path, std::optional<uint> user, std::optional<uint> group);

/// Gives an open file or folder these rights. False, with errno set, when that fails, but not on
/// disks where all files belong to someone else: those keep no rights.
bool setMode(int file, int mode);
/// False when only the group could be given, or nothing. What programs may do beyond their user's
/// rights ends with the old owner.
bool setOwner(int file, uint user, uint group);
/// Both, as far as the disk keeps any. What runs with its owner's rights loses them with that
/// owner.
bool setOwnerAndMode(int file, uint user, uint group, int mode);
