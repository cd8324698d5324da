/*
 * Splits a selection into files and folders by looking at each item on disk. The look has one
 * second for the whole selection, so a single slow item makes all of them count as files.
 */
#include "Core/Data/MenuContext.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Background.h"

#include <tuple>

MenuContext::MenuContext(
    const std::optional<QString>& currentDirectory, const QStringList& selectedItems)
    : currentDirectory(currentDirectory)
    , selectedItems(selectedItems)
{
    if (selectedItems.isEmpty())
        return;
    using Kinds = std::pair<QStringList, QStringList>;
    // Holds its own copy of the list.
    const auto look = [selectedItems] {
        Kinds kinds;
        for (const auto& item : selectedItems)
            (Files::isFolder(item) ? kinds.second : kinds.first).append(item);
        return kinds;
    };
    // The menu waits for it.
    constexpr auto longestLook = std::chrono::seconds(1);
    std::tie(files, folders)
        = answerWithin(longestLook, look).value_or(Kinds { selectedItems, {} });
}
