#pragma once

#include "Platform/Base/Values/KeyCodes.h"

class QKeyEvent;

/// The key of an event, whatever is held with it. Qt names what the key writes, which is "!" for
/// Shift and "1".
std::optional<KeyCodes::Code> pressedKey(const QKeyEvent& event);
/// What is held with it, a mask of KeyCodes::Modifier.
quint64 heldModifiers(const QKeyEvent& event);
