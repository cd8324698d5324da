#pragma once

#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/ViewModels/MenuDisplayType.h"

/// The menu of an editor, written as "G(ab)c": the group G with a and b in it, and c below.
class LetteredMenu {
public:
    /// Replaces what is stored.
    LetteredMenu(const QString& letters, MenuDisplayType menu);

    QString letters(const std::optional<qint64>& parentId = {}) const;
    std::optional<MenuItem> item(const QString& title) const;

    const std::shared_ptr<MenuDataSource> source;
};
