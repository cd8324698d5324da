#include "Core/Actions/TargetFolder.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuItem.h"
#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <QCoreApplication>

void openTargetFolder(const MenuItem& item, ActionCompletion completion)
{
    const auto target = item.targetPath.value_or(QString());
    // Also the opening looks at the folder, and one on a share that is gone may never answer.
    const auto open = [target, title = displayTitle(item)] {
        if (target.isEmpty())
            throw MenuActionError(MenuActionError::MissingParameter, "target_path");
        const auto path = expandingTilde(target);
        constexpr auto delay = std::chrono::seconds(1);
        const ProgressPanel panel(title, localized("正在打开「%@」…", target), delay);
        const bool isThere = Files::exists(path);
        if (panel.isCancelled())
            throw MenuActionError(MenuActionError::Cancelled);
        if (!isThere)
            throw MenuActionError(MenuActionError::FolderNotFound, target);
        if (!Workspace::shared().open(path))
            throw MenuActionError(
                MenuActionError::OperationFailed, localized("无法打开「%@」", target));
    };
    inBackground(qApp, open, std::move(completion));
}
