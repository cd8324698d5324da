#include "App/Menus/StatusBarMenuActionExecutor.h"

#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuItem.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <QCoreApplication>
#include <QFileInfo>

StatusBarMenuActionExecutor& StatusBarMenuActionExecutor::shared()
{
    static StatusBarMenuActionExecutor executor;
    return executor;
}

void StatusBarMenuActionExecutor::execute(
    const MenuItem& item, const ActionCompletion& completion) const
{
    Log::info(
        "[StatusBarMenuActionExecutor] Executing: ", item.title, ", actionType=", item.actionType);
    if (item.actionType == ActionType::plugin) {
        executePlugin(item, completion);
        return;
    }
    completion(Outcome<void>::of([&] {
        if (item.actionType == ActionType::openFolder) {
            executeOpenFolder(item);
        } else if (!item.isSubmenu() && !item.isSeparator()) {
            Log::warning("[StatusBarMenuActionExecutor] Unknown action type: ", item.actionType);
            throw MenuActionError(MenuActionError::UnsupportedActionType, item.actionType);
        }
    }));
}

void StatusBarMenuActionExecutor::executeOpenFolder(const MenuItem& item) const
{
    const auto path = item.targetPath.value_or(QString());
    if (path.isEmpty())
        throw MenuActionError(MenuActionError::MissingParameter, "target_path");
    const auto folder = expandingTilde(path);
    if (!Files::exists(folder))
        throw MenuActionError(MenuActionError::FolderNotFound, path);
    if (!Workspace::shared().open(folder))
        throw MenuActionError(MenuActionError::OperationFailed, localized("无法打开「%@」", path));
    Log::debug("[StatusBarMenuActionExecutor] Opened folder: ", QFileInfo(folder).fileName());
}

void StatusBarMenuActionExecutor::executePlugin(
    const MenuItem& item, const ActionCompletion& completion) const
{
    if (!item.pluginId) {
        completion(std::make_exception_ptr(
            MenuActionError(MenuActionError::MissingParameter, "plugin_id")));
        return;
    }
    const auto work = [item] {
        LuaPluginManager::shared().executePlugin(*item.pluginId,
            item.pluginMenuId.value_or(QString()), std::nullopt, {}, item.execPrivilege);
    };
    inBackground(qApp, work, [pluginId = *item.pluginId, completion](const Outcome<void>& outcome) {
        if (outcome)
            Log::info("[StatusBarMenuActionExecutor] Plugin executed: ", pluginId);
        else
            Log::error(
                "[StatusBarMenuActionExecutor] Plugin execution failed: ", outcome.errorText());
        completion(outcome);
    });
}
