/*
 * Gives the four action types of this form their Chinese names, from one table that is built at
 * the first call and then shared.
 */
#include "Features/MenuEditor/ViewModels/StatusBarMenuInspectorViewModel.h"

const InspectorViewModel::ActionTypeNames& StatusBarMenuInspectorViewModel::actionTypeNames() const
{
    static const ActionTypeNames names {
        { ActionType::openFolder, "打开文件夹" },
        { ActionType::plugin, "插件菜单" },
        { ActionType::submenu, "子菜单" },
        { ActionType::separator, "分隔符" },
    };
    return names;
}
