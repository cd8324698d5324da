/*
 * Leads a chosen item from its questions to its report. executeMenuItem first notes the selected
 * items where an exchange would matter, askAndRun then asks for confirmation and privilege, and
 * executeAction picks the method for the action type. All ways end in finishExecution, which
 * notifies, logs or shows the error and then calls the caller. The steps are chained through
 * callbacks, because questions and disk checks take their time, and the note has to be made before
 * the first question opens.
 */
#include "Core/Actions/MenuActionExecutor.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/Consequence.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/KnownItems.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/ResultFolder.h"
#include "Core/Actions/UnfinishedItem.h"
#include "Core/Analytics/Analytics.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/IPC/HelperInstaller.h"
#include "Core/IPC/LostClick.h"
#include "Core/Logging/ActionLogger.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginActionDropped.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <QCoreApplication>

namespace {

/// Answers nothing when the user calls the action off.
void askPrivilege(
    const MenuItem& item, std::function<void(const std::optional<QString>& privilege)> completion)
{
    const Alert question {
        .message = localized("以什么身份执行「%@」？", displayTitle(item)),
        .style = Alert::Style::Warning,
        .buttons = { localized("普通用户"), localized("管理员"), localized("取消") },
    };
    question.ask(nullptr, [completion = std::move(completion)](int button) {
        // The numbers follow the order of the buttons above. Cancel is 2, and it shares the
        // default with every other answer, so whatever isn't a clear choice runs nothing.
        switch (button) {
        case 0: return completion(ExecPrivilege::user);
        case 1: return completion(ExecPrivilege::root);
        default: return completion(std::nullopt);
        }
    });
}

/// Nobody may exchange an item for another one while a question is open: what happens to that can't
/// be undone, or can't happen without root.
bool needsChosenItems(const MenuItem& item)
{
    // An item that still has to ask for its privilege gives false here unless it deletes for good.
    // Once the answer is root, the resolved copy gives true.
    return isPermanentDeletion(item) || item.execPrivilege == ExecPrivilege::root;
}

// Carries no detail, so finishExecution ends such a run without a notification.
Outcome<void> cancelled()
{
    return Outcome<void>::failure(MenuActionError(MenuActionError::Cancelled));
}

QString successText(const MenuItem& item)
{
    // File managers read the list of hidden names when they open a folder, and keep it for a while.
    return item.actionTarget == BuiltinOperation::toggleHidden
        ? localized("执行完成。按 F5 并重新打开文件夹后生效。")
        : localized("执行完成");
}

// Only the reason Failed keeps finishExecution from showing the error again. Other installation
// errors still reach presentError.
bool isReportedByInstaller(const std::exception_ptr& error)
{
    const auto installError = errorAs<HelperInstaller::InstallError>(error);
    return installError && installError->reason == HelperInstaller::InstallError::Failed;
}

}

MenuActionExecutor& MenuActionExecutor::shared()
{
    // Never deleted, so the callbacks that capture this may run as late as they like.
    static auto* executor = new MenuActionExecutor;
    return *executor;
}

void MenuActionExecutor::executeMenuItem(
    const MenuItem& item, const std::optional<MenuContext>& context, ActionCompletion completion)
{
    Log::debug(
        "[MenuActionExecutor] Executing menu item: ", item.title, ", actionType=", item.actionType);
    // Sent before any question, so runs that are then called off count too. It holds the type of
    // the action, but no title and no paths.
    Analytics::signal(Analytics::Event::menuExecuted, { { "action_type", item.actionType } });
    const auto run = [this, context](const MenuItem& resolved, const ActionCompletion& finish) {
        executeAction(resolved, context.value_or(MenuContext()), finish);
    };
    // Without a context there are no items to compare, and an ordinary item with a settled
    // privilege needs no comparison. An item that asks takes the longer way, since the answer may
    // be root. Past this line the context is certain to be set.
    if (!context || (!needsChosenItems(item) && item.execPrivilege != ExecPrivilege::ask))
        return askAndRun(item, context, run, completion);

    // Runs in the background, because the disk of the items may not answer. What it notes is
    // compared again after the questions.
    const auto look = [item, context = *context] {
        waitForAnswer(item, context);
        return KnownItems(chosenItems(context));
    };
    inBackground(qApp, look, [=, this](const Outcome<KnownItems>& known) {
        if (!known)
            return finishExecution(item, known.error(), completion);
        // Looks at the resolved item, not the stored one: if the user answers an asking item with
        // the ordinary user, it runs at once, and with root the check comes first. An item that
        // was exchanged meanwhile ends in finish with the error, and nothing runs.
        const auto runIfSame = [=](const MenuItem& resolved, const ActionCompletion& finish) {
            if (!needsChosenItems(resolved))
                return run(resolved, finish);
            const auto check = [=] {
                // The question may have been open for long.
                waitForAnswer(item, [&] {
                    requireOfAll(chosenItems(*context), [&] { known.value().requireSame(); });
                });
            };
            inBackground(qApp, check, [=](const Outcome<void>& outcome) {
                outcome ? run(resolved, finish) : finish(outcome);
            });
        };
        askAndRun(item, context, runIfSame, completion);
    });
}

void MenuActionExecutor::askAndRun(const MenuItem& item, const std::optional<MenuContext>& context,
    const Run& run, const ActionCompletion& completion)
{
    // The end may have to wait for a disk that doesn't answer.
    if (RunningCopies::areStopped()) {
        tellLostClick(localized("Tevolta Pro 正在退出。如果仍然需要，请稍后再选一次。"));
        return finishExecution(item, cancelled(), completion);
    }
    // Every answer passes through here, and no privilege means that the user called it off. The
    // privilege goes into a copy, while finish keeps the stored item for the report.
    const auto runAs = [=, this](const std::optional<QString>& privilege) {
        const ActionCompletion finish = [=, this](const Outcome<void>& outcome) {
            finishExecution(item, outcome, completion);
        };
        if (!privilege)
            return finish(cancelled());
        auto resolved = item;
        resolved.execPrivilege = *privilege;
        run(resolved, finish);
    };
    // Confirmation comes first, so that nobody is asked for a privilege for something they then
    // refuse. Of the settled privileges root stays root, and any other value becomes the ordinary
    // user.
    const auto proceed = [=](bool isConfirmed) {
        if (!isConfirmed)
            runAs(std::nullopt);
        else if (item.execPrivilege == ExecPrivilege::ask)
            askPrivilege(item, runAs);
        else
            runAs(item.execPrivilege == ExecPrivilege::root ? ExecPrivilege::root
                                                            : ExecPrivilege::user);
    };
    // Without a context the count is 0. A large selection can bring up the question even when the
    // item itself doesn't require one.
    const auto count = context ? context->selectedItems.size() : 0;
    if (item.requireConfirm || opensVeryMany(item, count))
        confirmExecution(item, context, proceed);
    else
        proceed(true);
}

// Exactly one branch takes the completion, which is why it may be moved in each. The work may go
// on after this returns. An unknown type is reported through the completion as well, not thrown.
void MenuActionExecutor::executeAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    const auto& type = item.actionType;
    if (type == ActionType::newFile) {
        executeNewFileAction(item, context, std::move(completion));
    } else if (type == ActionType::openFolder) {
        executeOpenFolderAction(item, context, std::move(completion));
    } else if (type == ActionType::copyTo) {
        executeCopyToAction(item, context, std::move(completion));
    } else if (type == ActionType::moveTo) {
        executeMoveToAction(item, context, std::move(completion));
    } else if (type == ActionType::script) {
        executeScriptAction(item, context, std::move(completion));
    } else if (type == ActionType::plugin) {
        executePluginAction(item, context, std::move(completion));
    } else if (type == ActionType::builtin) {
        executeBuiltinAction(item, context, std::move(completion));
    } else if (type == ActionType::openWith) {
        executeOpenWithAction(item, context, std::move(completion));
    } else {
        Log::warning("[MenuActionExecutor] Unknown action type: ", type);
        completion(
            Outcome<void>::failure(MenuActionError(MenuActionError::UnsupportedActionType, type)));
    }
}

void MenuActionExecutor::finishExecution(
    const MenuItem& item, const Outcome<void>& outcome, const ActionCompletion& completion)
{
    // The completion may be empty, as it is by default in executeMenuItem and askAndRun.
    const auto report = [&](const Outcome<void>& result) {
        if (completion)
            completion(result);
    };
    // Its plugin has returned, but nobody shall read that the work is finished.
    if (outcome && item.actionType == ActionType::plugin
        && LuaPluginManager::shared().wasCancelled(item.pluginId.value_or(QString())))
        return finishExecution(item, cancelled(), completion);
    // A plugin run that was cancelled has come back through this method as a failure by now, so it
    // gets neither the notification nor the sound. The notification stays in the list when the
    // user's request is no longer recent.
    if (outcome) {
        Log::debug("[MenuActionExecutor] Completed: ", item.title);
        // Copies and moves also show what they have made.
        if (tellsOfItsEnd(item) && item.actionType != ActionType::copyTo
            && item.actionType != ActionType::moveTo)
            sendNotification(displayTitle(item), successText(item), !UserRequest::isRecent());
        if (item.playSound)
            playSound(item.soundPath);
        return report(outcome);
    }

    const auto actionError = errorAs<MenuActionError>(outcome.error());
    if ((actionError && actionError->reason == MenuActionError::Cancelled)
        || errorAs<PluginActionDropped>(outcome.error())) {
        Log::debug("[MenuActionExecutor] Cancelled by user: ", item.title);
        // A cancel halfway brings a detail, such as the count of files that openApplication had
        // already opened. A cancel before the start has none and stays silent.
        if (actionError && !actionError->detail.isEmpty())
            sendNotification(displayTitle(item), actionError->detail);
        return report({});
    }

    Log::error("[MenuActionExecutor] Execution failed: ", outcome.error());
    // A found explanation replaces the error in the log and the dialog. The reason of the original
    // error still decides below whether the application counts as missing.
    const auto missing = actionError ? whatIsMissing(item, *actionError) : std::nullopt;
    const auto error = missing
        ? std::make_exception_ptr(MenuActionError(MenuActionError::OperationFailed, *missing))
        : outcome.error();
    ActionLogger::shared().log(item.title + " ✗ " + errorText(error));
    const bool isAppMissing = actionError
        && actionError->reason == MenuActionError::ApplicationNotFound
        && item.actionType == ActionType::openWith;
    // For an open-with item the detail is the application's display name. This dialog takes the
    // place of the general one, so the user sees one message and not two.
    if (isAppMissing)
        showAppNotFoundDialog(item, actionError->detail);
    else if (!isReportedByInstaller(error))
        presentError(error, item);
    // The caller gets the original error, not the reworded one.
    report(outcome);
}

// Whether the notification arrives is merely logged and doesn't change the outcome of the item.
void MenuActionExecutor::sendNotification(
    const QString& title, const QString& message, bool staysInList)
{
    Log::debug("[MenuActionExecutor] Sending notification: ", title);
    UserNotificationCenter::shared().post(
        { .title = title, .body = message, .staysInList = staysInList },
        [](const Outcome<void>& outcome) {
            if (outcome)
                Log::debug("[MenuActionExecutor] Notification sent");
            else
                Log::error("[MenuActionExecutor] Failed to send notification: ", outcome.error());
        });
}
