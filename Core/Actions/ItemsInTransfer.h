#pragma once

#include <QStringList>

/// Items that are being copied or moved, as long as this lives. To delete one of them meanwhile
/// would leave neither it nor a whole copy.
class ItemsInTransfer {
public:
    explicit ItemsInTransfer(const QStringList& paths);
    ~ItemsInTransfer();
    ItemsInTransfer(const ItemsInTransfer&) = delete;
    ItemsInTransfer& operator=(const ItemsInTransfer&) = delete;

    /// Throws when such an item is one of these, or lies in or above one.
    static void refuseRemoval(const QStringList& paths);

private:
    const QStringList m_places;
};
