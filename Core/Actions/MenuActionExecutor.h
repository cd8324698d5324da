#pragma once

#include "Core/Actions/ActionCompletion.h"

#include <functional>
#include <memory>
#include <optional>
#include <QString>

class MenuItem;
class MenuContext;

/// Runs the menu items that the user chooses. Each run ends with exactly one outcome, which is
/// logged, shown and heard as the item wants it. Keeps no state between runs.
class MenuActionExecutor {
public:
    static MenuActionExecutor& shared();

    /// Asks what has to be asked, then runs the item; others may start meanwhile. On the main
    /// thread; a cancellation counts as success for the caller.
    void executeMenuItem(const MenuItem& item, const std::optional<MenuContext>& context,
        ActionCompletion completion = {});

    /// Runs an item whose privilege is settled and reports once.
    using Run = std::function<void(const MenuItem& item, const ActionCompletion& completion)>;
    /// For a menu with its own way to run items: asks before and tells afterwards, like above.
    void askAndRun(const MenuItem& item, const std::optional<MenuContext>& context, const Run& run,
        const ActionCompletion& completion = {});

    /// Runs an item whose privilege is settled and reports once through the completion.
    void executeAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);
    /// Tells the user and the logs how the item went, then the caller.
    void finishExecution(
        const MenuItem& item, const Outcome<void>& outcome, const ActionCompletion& completion);
    void sendNotification(const QString& title, const QString& message, bool staysInList = true);

    // Opening: MenuActionExecutor+OpenWith.cpp
    void executeOpenFolderAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);
    void executeOpenWithAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);
    void executeServiceAction(const MenuItem& item, const MenuContext& context);

    // Files: MenuActionExecutor+Files.cpp
    void executeNewFileAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);
    void executeCopyToAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);
    void executeMoveToAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);

    // Built-in operations: MenuActionExecutor+Builtin.cpp
    void executeBuiltinAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);

    // Scripts and plugins: MenuActionExecutor+Scripts.cpp
    void executeScriptAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);
    void runScriptAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);
    void executePluginAction(
        const MenuItem& item, const MenuContext& context, ActionCompletion completion);

    // Questions, dialogs and sound: MenuActionExecutor+Dialogs.cpp
    void confirmExecution(const MenuItem& item, const std::optional<MenuContext>& context,
        std::function<void(bool isConfirmed)> completion);
    void showAppNotFoundDialog(const MenuItem& item, const QString& appName);
    void presentError(const std::exception_ptr& error, const MenuItem& item);
    void showErrorDialog(const QString& title, const std::exception_ptr& error,
        const std::optional<QString>& output, const std::optional<QString>& logPath);
    void showResultDialog(const QString& title, const QString& output);
    void playSound(const std::optional<QString>& name);
};
