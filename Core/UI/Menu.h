#pragma once

#include "Platform/Base/Values/KeyCodes.h"

#include <functional>
#include <memory>
#include <optional>
#include <QImage>
#include <QList>
#include <QString>

struct Menu;

/// One line of a menu, free of any toolkit: shown as a QMenu, handed to the file manager or read
/// by a test.
struct MenuEntry {
    enum class Kind { Action, Submenu, Separator };

    Kind kind = Kind::Action;
    QString title {};
    /// The row id of the item it stands for.
    qint64 tag = 0;
    std::optional<QImage> image {};
    bool enabled = true;
    std::shared_ptr<Menu> submenu {};
    std::function<void(const MenuEntry&)> action {};

    /// The character of the key that chooses it while the menu is open, with these held.
    QString keyEquivalent {};
    quint64 modifiers = KeyCodes::Command;
    /// Shown in place of the entry before it while Option is held.
    bool isAlternate = false;
    bool isHidden = false;
    /// Small and in the secondary colour.
    bool isHeader = false;
    /// With a check mark.
    bool isChecked = false;
};

struct Menu {
    QString title;
    QList<MenuEntry> entries;
};
