#pragma once

#include <optional>
#include <QtGlobal>

/// The keys that stored shortcuts and plugins name by number.
namespace KeyCodes {

using Code = quint16;

/// Held keys as bits of a mask, and what they are on this desktop.
enum Modifier : quint64 {
    Shift = 0x20000,
    /// Super
    Control = 0x40000,
    /// Alt
    Option = 0x80000,
    /// Ctrl
    Command = 0x100000,
};
constexpr quint64 allModifiers = Shift | Control | Option | Command;

/// What the X server calls the key, a keysym. Nothing for a number that no key has.
std::optional<quint32> x11Key(Code code);
std::optional<quint32> x11Key(Modifier modifier);
std::optional<Code> fromX11Key(quint32 key);
/// The value of Qt::Key.
std::optional<int> qtKey(Code code);
std::optional<Code> fromQtKey(int key);

}
