#include "Core/Data/MenuContext.h"

#include "Platform/Base/Files/Files.h"

MenuContext::MenuContext(
    const std::optional<QString>& currentDirectory, const QStringList& selectedItems)
    : currentDirectory(currentDirectory)
    , selectedItems(selectedItems)
{
    for (const auto& item : selectedItems)
        (Files::isFolder(item) ? folders : files).append(item);
}
