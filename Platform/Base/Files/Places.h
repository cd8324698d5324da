#pragma once

#include <QStringList>

/// Folders in which things happen, but to which nothing may: the one that holds the whole system,
/// home folders with all above them, and mounted disks. A file manager can pass them like selected
/// files.
class Places {
public:
    /// Those of this process's user.
    Places();
    explicit Places(QStringList homes);

    /// Throws a FileError that says why the item has to stay where it is. A link that only leads to
    /// a place is none.
    void refuseMove(const QString& path) const;
    /// The same for an item that goes with all it holds: no disk may be mounted in it, either.
    void refuseRemoval(const QString& path) const;

private:
    QStringList m_homes;
};
