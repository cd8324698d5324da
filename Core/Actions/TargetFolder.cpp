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
    const auto look = [target, title = displayTitle(item)] {
        if (target.isEmpty())
            throw MenuActionError(MenuActionError::MissingParameter, "target_path");
        constexpr auto delay = std::chrono::seconds(1);
        const ProgressPanel panel(title, localized("正在打开「%@」…", target), delay);
        const bool isThere = Files::exists(expandingTilde(target));
        if (panel.isCancelled())
            throw MenuActionError(MenuActionError::Cancelled);
        if (!isThere)
            throw MenuActionError(MenuActionError::FolderNotFound, target);
    };
    inBackground(
        qApp, look, [target, completion = std::move(completion)](const Outcome<void>& outcome) {
            if (!outcome)
                return completion(outcome);
            completion(Outcome<void>::of([&] {
                if (!Workspace::shared().open(expandingTilde(target)))
                    throw MenuActionError(
                        MenuActionError::OperationFailed, localized("无法打开「%@」", target));
            }));
        });
}
