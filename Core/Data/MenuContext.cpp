#include "Core/Data/MenuContext.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <tuple>

MenuContext::MenuContext(
    const std::optional<QString>& currentDirectory, const QStringList& selectedItems)
    : currentDirectory(currentDirectory)
    , selectedItems(selectedItems)
{
    if (selectedItems.isEmpty())
        return;
    // On a share that is gone the look at them may never end, and the menu would wait for it.
    constexpr auto longestWait = std::chrono::seconds(1);
    using Kinds = std::pair<QStringList, QStringList>;
    const Answer<Kinds> answer;
    GlobalQueue::post([selectedItems, answer] {
        Kinds kinds;
        for (const auto& item : selectedItems)
            (Files::isFolder(item) ? kinds.second : kinds.first).append(item);
        answer.give(kinds);
    });
    std::tie(files, folders) = answer.wait(longestWait).value_or(Kinds { selectedItems, {} });
}
