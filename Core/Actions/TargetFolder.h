#pragma once

#include "Core/Actions/ActionCompletion.h"

class MenuItem;

/// Opens the folder that an item names. A look at one on a network may never end, so the user can
/// call it off. On the main thread, like the completion.
void openTargetFolder(const MenuItem& item, ActionCompletion completion);
