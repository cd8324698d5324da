/*
 * Finds the advice for an item that failed: for an unsupported type only when the item is in the
 * status bar menu, otherwise only for a missing parameter, whose name in the error's detail picks
 * the text. Other errors give nothing.
 */
#include "Core/Actions/UnfinishedItem.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuItem.h"
#include "Platform/Base/Localized.h"

std::optional<QString> whatIsMissing(const MenuItem& item, const MenuActionError& error)
{
    const auto title = displayTitle(item);
    if (error.reason == MenuActionError::UnsupportedActionType
        && item.menuLocation == MenuLocation::statusBar)
        return localized("「%@」需要文件，而状态栏菜单里没有。请把它添加到右键菜单。", title);
    if (error.reason != MenuActionError::MissingParameter)
        return std::nullopt;
    const auto& parameter = error.detail;
    if (parameter == "target_path")
        return localized("「%@」还没有指定文件夹。请在菜单编辑器的「基本」中选择一个。", title);
    // The type decides what this parameter stands for here: an application or a file template.
    if (parameter == "action_target" && item.actionType == ActionType::openWith)
        return localized("「%@」还没有指定应用。请在菜单编辑器的「基本」中选择一个。", title);
    if (parameter == "action_target" && item.actionType == ActionType::newFile)
        return localized("「%@」还没有指定文件模板。请在菜单编辑器的「基本」中导入一个。", title);
    if (parameter == "script_content")
        return localized("「%@」还没有脚本。请在菜单编辑器的「脚本」中输入。", title);
    if (parameter == "selected items")
        return localized("「%@」需要文件或文件夹。请先选中它们。", title);
    if (parameter == "current directory")
        return localized("「%@」需要一个打开的文件夹。", title);
    // Any other parameter ends here, also action_target of an item that is neither openWith nor
    // newFile.
    return localized("「%@」不完整。请在菜单编辑器中移除它，再从模板库重新添加。", title);
}
