#pragma once

#include <optional>
#include <QStringList>

/// What the user has selected, and the folder in which the menu opened.
class MenuContext {
public:
    MenuContext() = default;
    /// Splits the selection, in its order. What doesn't exist, or doesn't answer, counts as a file.
    MenuContext(const std::optional<QString>& currentDirectory, const QStringList& selectedItems);

    std::optional<QString> currentDirectory;
    QStringList selectedItems;
    QStringList files;
    QStringList folders;
    /// The click came from a window that shows the current directory: what is new there is seen.
    bool isDirectoryShown = false;

    bool operator==(const MenuContext&) const = default;
};
