#pragma once

#include "Platform/Base/Queues/Disposable.h"

#include <functional>

/// For a program over which another version was installed: its other parts no longer fit it, and
/// the root helper serves the new one alone.
namespace RestartOffer {

/// Tells the next start that the main window was open, but that the user writes elsewhere.
inline constexpr auto withoutKeysArgument = "--without-keys";

/// Asks as soon as that happens. What is at work besides copies is to be told on the main thread.
Disposable follow(std::function<bool()> isAtWork);
/// Asks whether to start again, unless the question is open already. From any thread.
void show();
/// Ends the program when nothing is at work any more, and starts what is installed now. Tells the
/// user when that takes a while. Who waits for it gets the main window. On the main thread.
void restart(bool isAwaited);
/// Besides our own question. The user may not have read a result yet, or be filling in a form, also
/// in a web page.
bool isAnyDialogOpen();

}
