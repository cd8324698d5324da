#pragma once

#include "Platform/Base/Files/CopiedItems.h"
#include "Platform/Base/Files/Files.h"

#include <unistd.h>
#include <vector>

/// Copies one item with all it holds. Until it is complete it has a hidden name beside its place.
///
/// Every step is taken relative to an open folder and never through a link, so nobody can lead
/// the copy elsewhere by swapping a folder for a link meanwhile.
class TreeCopy {
public:
    /// It is kept when the original goes afterwards.
    enum class Owner { Caller, Kept };

    /// Throws a FileError, also when something lies at the destination, or when an original that
    /// is to go has changed meanwhile. A failed copy leaves nothing behind, unless somebody has
    /// deleted the original: then it stays as far as it came.
    ///
    /// With `leftOut` a copied folder lacks what can't be copied although the rest can: a file in a
    /// broken place of the disk, one that the caller may not read, one that the other disk doesn't
    /// hold, or one that went meanwhile. It tells their originals.
    ///
    /// The user is who gets the copy in the end. What has belonged to others is closed to them.
    static CopiedItems run(const QString& source, const QString& destination, Owner owner,
        const CopyStep& step = {}, std::vector<FileError>* leftOut = nullptr,
        uint user = geteuid());
    /// Throws for a folder whose copy would lie in itself.
    static void refuseWayIntoItself(const QString& source, const QString& destination);
};
