#include "Core/Actions/ActionFolder.h"

#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuContext.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <QFileInfo>

QString actionFolder(const MenuContext& context)
{
    if (context.currentDirectory)
        return *context.currentDirectory;
    if (context.selectedItems.isEmpty())
        throw MenuActionError(MenuActionError::MissingParameter, "current directory");
    return QFileInfo(context.selectedItems.first()).path();
}

void selectInClickedWindow(const QStringList& made, const MenuContext& context)
{
    if (context.isDirectoryShown && !made.isEmpty())
        MainQueue::post([made] { Workspace::shared().selectWhereShown(made); });
}
