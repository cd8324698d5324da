#pragma once

#include "Platform/Base/Queues/Disposable.h"

/// For a program over which another version was installed: its other parts no longer fit it, and
/// the root helper serves the new one alone.
namespace RestartOffer {

/// Asks as soon as that happens.
Disposable follow();
/// Asks whether to start again, unless the question is open already. From any thread.
void show();
/// Ends the program when its copies are done, and starts what is installed now.
void restart();

}
