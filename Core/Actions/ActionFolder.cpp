#include "Core/Actions/ActionFolder.h"

#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuContext.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/UserRequest.h"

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
    if (!context.isDirectoryShown || made.isEmpty())
        return;
    MainQueue::post([made] {
        // Whoever has gone on works with what is selected by now, or deletes it.
        if (UserRequest::isAwaited(UserRequest::Clock::duration::max()))
            Workspace::shared().selectWhereShown(made);
    });
}
