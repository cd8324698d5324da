#pragma once

#include "Core/Actions/ActionCompletion.h"

class MenuItem;

/// Runs the items of the tray menu that aren't scripts. Tells the user nothing: the caller decides.
class StatusBarMenuActionExecutor {
public:
    static StatusBarMenuActionExecutor& shared();

    /// On the main thread, like the completion, which runs exactly once.
    void execute(const MenuItem& item, const ActionCompletion& completion) const;

private:
    void executePlugin(const MenuItem& item, const ActionCompletion& completion) const;
};
