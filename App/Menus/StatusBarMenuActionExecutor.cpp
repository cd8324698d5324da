/*
 * Runs an item chosen from the status bar menu and reports the end through the completion. Plugins
 * run in the background, and their completion is called later; folders are handed to
 * openTargetFolder. Other items are settled at once, inside execute.
 */
#include "App/Menus/StatusBarMenuActionExecutor.h"

#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/TargetFolder.h"
#include "Core/Data/MenuItem.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"

#include <QCoreApplication>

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
    if (item.actionType == ActionType::openFolder) {
        openTargetFolder(item, completion);
        return;
    }
    // A submenu or separator has nothing to run and counts as a success. For an unknown type the
    // error thrown here becomes the outcome, so the caller hears of it through the completion and
    // not as an exception.
    completion(Outcome<void>::of([&] {
        if (item.isSubmenu() || item.isSeparator())
            return;
        Log::warning("[StatusBarMenuActionExecutor] Unknown action type: ", item.actionType);
        throw MenuActionError(MenuActionError::UnsupportedActionType, item.actionType);
    }));
}

void StatusBarMenuActionExecutor::executePlugin(
    const MenuItem& item, const ActionCompletion& completion) const
{
    // Checked first, because the work and the callback below both take the id for granted.
    if (!item.pluginId) {
        completion(std::make_exception_ptr(
            MenuActionError(MenuActionError::MissingParameter, "plugin_id")));
        return;
    }
    // The item is copied since the caller's reference may be gone when the work runs.
    const auto work = [item] {
        LuaPluginManager::shared().executePlugin(*item.pluginId,
            item.pluginMenuId.value_or(QString()), std::nullopt, {}, item.execPrivilege);
    };
    // The callback holds its own copies of the id and the completion for the same reason. It
    // passes on the outcome after a failure, too.
    inBackground(qApp, work, [pluginId = *item.pluginId, completion](const Outcome<void>& outcome) {
        if (outcome)
            Log::info("[StatusBarMenuActionExecutor] Plugin executed: ", pluginId);
        else
            Log::error(
                "[StatusBarMenuActionExecutor] Plugin execution failed: ", outcome.errorText());
        completion(outcome);
    });
}
