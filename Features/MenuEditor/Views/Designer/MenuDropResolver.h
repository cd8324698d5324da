#pragma once

#include "Core/Data/MenuItem.h"

#include <QSet>

/// Finds the place in a menu where rows land that are dropped into its outline.
namespace MenuDropResolver {

struct Target {
    /// None is the top level.
    std::optional<qint64> parentId;
    /// Among the children of the parent, the dragged ones not counted.
    int index = 0;

    bool operator==(const Target&) const = default;
};

/// The outline names a row, or none for the top level, and a gap between the row's children; -1 is
/// the row itself. Items that are new to the menu leave `draggedIds` empty.
Target resolve(const QList<MenuItem>& items, const std::optional<MenuItem>& proposedItem,
    int childIndex, const QSet<qint64>& draggedIds = {});

/// The children of a parent in their order.
QList<MenuItem> siblings(const std::optional<qint64>& parentId, const QList<MenuItem>& items,
    const QSet<qint64>& excludedIds = {});

/// A search hides rows. Answers the gap among all siblings for one among those that are shown.
int dataSourceIndex(int displayedIndex, const QList<MenuItem>& displayed,
    const QList<MenuItem>& items, const std::optional<qint64>& parentId);

}
