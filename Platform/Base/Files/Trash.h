#pragma once

#include <QString>

/// The user's trash, shared with the file manager, which can restore what lies there.
class Trash {
public:
    /// Answers the item's new path. Of a link only the link goes. What lies on another disk stays
    /// on that disk, in a trash of its own. Throws a FileError.
    static QString take(const QString& path);
    /// Takes one out again. Throws a FileError, also when the place is taken.
    static void putBack(const QString& trashed, const QString& place);
};
