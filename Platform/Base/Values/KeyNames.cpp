/*
 * Turns the key and modifier names that plugins write into the numbers of KeyCodes. Names are
 * lowered first, so the maps must hold small letters only. An unknown key gives nothing, while an
 * unknown modifier throws.
 */
#include "Platform/Base/Values/KeyNames.h"

#include "Platform/Base/AppError.h"

#include <QMap>

namespace {

/// Those that aren't the character that the key writes.
const QMap<QString, KeyCodes::Code>& keyNames()
{
    // Several names may share a code: "delete" and "backspace" are both 51, the key that deletes
    // backwards, and "forwarddelete" is 117.
    static const QMap<QString, KeyCodes::Code> names {
        { "return", 36 },
        { "enter", 36 },
        { "tab", 48 },
        { "space", 49 },
        { "delete", 51 },
        { "backspace", 51 },
        { "escape", 53 },
        { "esc", 53 },
        { "left", 123 },
        { "right", 124 },
        { "down", 125 },
        { "up", 126 },
        { "f1", 122 },
        { "f2", 120 },
        { "f3", 99 },
        { "f4", 118 },
        { "f5", 96 },
        { "f6", 97 },
        { "f7", 98 },
        { "f8", 100 },
        { "f9", 101 },
        { "f10", 109 },
        { "f11", 103 },
        { "f12", 111 },
        { "home", 115 },
        { "end", 119 },
        { "pageup", 116 },
        { "pagedown", 121 },
        { "forwarddelete", 117 },
    };
    return names;
}

quint64 modifier(const QString& name)
{
    static const QMap<QString, quint64> names {
        { "cmd", KeyCodes::Command },
        { "command", KeyCodes::Command },
        { "shift", KeyCodes::Shift },
        { "alt", KeyCodes::Option },
        { "option", KeyCodes::Option },
        { "ctrl", KeyCodes::Control },
        { "control", KeyCodes::Control },
        { "fn", KeyNames::functionModifier },
        // Of `withShift and "shift" or ""`.
        { "", 0 },
    };
    const auto found = names.constFind(name.toLower());
    if (found == names.constEnd())
        throw AppError("KeyNames", 1,
            "Unknown modifier: " + name + ". There are cmd, ctrl, alt, shift and fn");
    return *found;
}

}

std::optional<KeyCodes::Code> KeyNames::key(const QString& name)
{
    const auto lower = name.toLower();
    if (const auto known = keyNames().constFind(lower); known != keyNames().constEnd())
        return *known;
    // The space bar has its own name.
    const bool isCharacter = lower.size() == 1 && lower[0] > ' ' && lower[0] < QChar(0x7f);
    // Printable ASCII characters have their own number as keysym, so "A" is lowered to 0x61 and
    // gives code 0. "!" passes the range, but has no row in the table and gives nothing.
    return isCharacter ? KeyCodes::fromX11Key(lower[0].unicode()) : std::nullopt;
}

quint64 KeyNames::modifiers(const QStringList& names)
{
    quint64 mask = 0;
    // Bits are joined, so order and repetition don't matter: "cmd" and "shift" give 0x120000. An
    // empty list gives 0.
    for (const auto& name : names)
        mask |= modifier(name);
    return mask;
}
