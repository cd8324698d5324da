/*
 * Translates a key event of Qt into the program's own key codes and modifier bits. The key is
 * looked up by its place on the keyboard first, and by Qt's key only if that fails.
 */
#include "Platform/Desktop/PressedKey.h"

#include "Platform/Desktop/XDisplay.h"

#include <QKeyEvent>
#include <xcb/xcb_keysyms.h>

std::optional<KeyCodes::Code> pressedKey(const QKeyEvent& event)
{
    if (const auto display = XDisplay::ofApplication()) {
        const std::unique_ptr<xcb_key_symbols_t, decltype(&xcb_key_symbols_free)> symbols(
            xcb_key_symbols_alloc(display->connection()), &xcb_key_symbols_free);
        const int layout = keyboardLayout(event.nativeModifiers());
        // French keyboards, for one, write digits only with Shift.
        for (const auto withShift : { 0, 1 }) {
            // Each layout has two columns, without and with Shift: layout 1 uses 2 and 3. The
            // plain symbol goes first, so Shift counts only when that has no code.
            const auto symbol = xcb_key_symbols_get_keysym(
                symbols.get(), xcb_keycode_t(event.nativeScanCode()), layout * 2 + withShift);
            if (const auto code = KeyCodes::fromX11Key(symbol))
                return code;
        }
    }
    return KeyCodes::fromQtKey(event.key());
}

quint64 heldModifiers(const QKeyEvent& event)
{
    const auto held = event.modifiers();
    quint64 modifiers = 0;
    // Control becomes Command and Meta becomes Control, so the names don't match here.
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
