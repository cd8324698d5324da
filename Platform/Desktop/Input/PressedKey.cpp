/*
 * Reads a key event in two independent halves: the key, looked up by its scan code in the X
 * keyboard mapping where there is an X display, and the modifiers held with it, translated from
 * Qt's flags.
 */
#include "Platform/Desktop/Input/PressedKey.h"

#include "Platform/Desktop/Input/XKeyboard.h"

#include <QKeyEvent>

std::optional<KeyCodes::Code> pressedKey(const QKeyEvent& event)
{
    if (const auto display = XDisplay::ofApplication()) {
        const auto key = xcb_keycode_t(event.nativeScanCode());
        if (const auto code = XKeyboard(*display).named(key, event.nativeModifiers()))
            return code;
    }
    // Also reached under X when none of the key's symbols has a number in KeyCodes.
    return KeyCodes::fromQtKey(event.key());
}

quint64 heldModifiers(const QKeyEvent& event)
{
    const auto held = event.modifiers();
    quint64 modifiers = 0;
    // Ctrl counts as Command, which leaves Control for the Meta key below.
    if (held & Qt::ControlModifier)
        modifiers |= KeyCodes::Command;
    if (held & Qt::AltModifier)
        modifiers |= KeyCodes::Option;
    if (held & Qt::MetaModifier)
        modifiers |= KeyCodes::Control;
    if (held & Qt::ShiftModifier)
        modifiers |= KeyCodes::Shift;
    return modifiers;
}
