/*
 * Translates between three numberings of keys: the stored code, the X keysym and the value of
 * Qt::Key. One constant table holds a row for each known key, and the lookups search it from front
 * to back, by whichever number they are given. A number without a row gives nothing, so callers
 * have to handle an empty answer. Modifiers aren't in the table and go through a switch of their
 * own, one way only.
 */
#include "Platform/Base/Values/KeyCodes.h"

#include <algorithm>
#include <array>
#include <Qt>

namespace {

struct Key {
    KeyCodes::Code code;
    quint32 x11;
    int qt;
};

/// Letters, digits and punctuation have the same number in both worlds but for the letter's case.
constexpr Key character(KeyCodes::Code code, char character)
{
    // Keysyms of letters are the small ones, while Qt::Key has the capitals: 'A' becomes 0x61 for
    // X and 0x41 for Qt. '1' is 0x31 in both.
    const bool isLetter = character >= 'A' && character <= 'Z';
    return { code, quint32(isLetter ? character - 'A' + 'a' : character), character };
}

// No code, keysym or Qt value occurs twice, which keeps the lookups unambiguous both ways. A
// second row with the same number would never be found by it.
constexpr std::array keys {
    character(0, 'A'),
    character(1, 'S'),
    character(2, 'D'),
    character(3, 'F'),
    character(4, 'H'),
    character(5, 'G'),
    character(6, 'Z'),
    character(7, 'X'),
    character(8, 'C'),
    character(9, 'V'),
    character(11, 'B'),
    character(12, 'Q'),
    character(13, 'W'),
    character(14, 'E'),
    character(15, 'R'),
    character(16, 'Y'),
    character(17, 'T'),
    character(18, '1'),
    character(19, '2'),
    character(20, '3'),
    character(21, '4'),
    character(22, '6'),
    character(23, '5'),
    character(24, '='),
    character(25, '9'),
    character(26, '7'),
    character(27, '-'),
    character(28, '8'),
    character(29, '0'),
    character(30, ']'),
    character(31, 'O'),
    character(32, 'U'),
    character(33, '['),
    character(34, 'I'),
    character(35, 'P'),
    character(37, 'L'),
    character(38, 'J'),
    character(39, '\''),
    character(40, 'K'),
    character(41, ';'),
    character(42, '\\'),
    character(43, ','),
    character(44, '/'),
    character(45, 'N'),
    character(46, 'M'),
    character(47, '.'),
    character(50, '`'),
    Key { 36, 0xff0d, Qt::Key_Return },
    Key { 48, 0xff09, Qt::Key_Tab },
    Key { 49, 0x0020, Qt::Key_Space },
    Key { 51, 0xff08, Qt::Key_Backspace },
    Key { 53, 0xff1b, Qt::Key_Escape },
    Key { 96, 0xffc2, Qt::Key_F5 },
    Key { 97, 0xffc3, Qt::Key_F6 },
    Key { 98, 0xffc4, Qt::Key_F7 },
    Key { 99, 0xffc0, Qt::Key_F3 },
    Key { 100, 0xffc5, Qt::Key_F8 },
    Key { 101, 0xffc6, Qt::Key_F9 },
    Key { 103, 0xffc8, Qt::Key_F11 },
    Key { 109, 0xffc7, Qt::Key_F10 },
    Key { 111, 0xffc9, Qt::Key_F12 },
    Key { 115, 0xff50, Qt::Key_Home },
    Key { 116, 0xff55, Qt::Key_PageUp },
    Key { 117, 0xffff, Qt::Key_Delete },
    Key { 118, 0xffc1, Qt::Key_F4 },
    Key { 119, 0xff57, Qt::Key_End },
    Key { 120, 0xffbf, Qt::Key_F2 },
    Key { 121, 0xff56, Qt::Key_PageDown },
    Key { 122, 0xffbe, Qt::Key_F1 },
    Key { 123, 0xff51, Qt::Key_Left },
    Key { 124, 0xff53, Qt::Key_Right },
    Key { 125, 0xff54, Qt::Key_Down },
    Key { 126, 0xff52, Qt::Key_Up },
};

const Key* find(KeyCodes::Code code)
{
    const auto* found = std::ranges::find(keys, code, &Key::code);
    // The end of the table becomes null, which the callers test before they read the row.
    return found == keys.end() ? nullptr : found;
}

}

std::optional<quint32> KeyCodes::x11Key(Code code)
{
    const auto* key = find(code);
    return key ? std::optional(key->x11) : std::nullopt;
}

std::optional<quint32> KeyCodes::x11Key(Modifier modifier)
{
    // Each is the left key of its pair, by its name on this desktop: Command gives 0xffe3, the
    // left Ctrl.
    switch (modifier) {
    case Shift: return 0xffe1;
    case Control: return 0xffeb;
    case Option: return 0xffe9;
    case Command: return 0xffe3;
    }
    // Reached by a combined mask, such as Shift | Command, which isn't one key.
    return std::nullopt;
}

std::optional<KeyCodes::Code> KeyCodes::fromX11Key(quint32 key)
{
    // Letters are known by their small keysym only: 0x61 gives code 0, but 0x41 gives nothing.
    const auto* found = std::ranges::find(keys, key, &Key::x11);
    return found == keys.end() ? std::nullopt : std::optional(found->code);
}

std::optional<int> KeyCodes::qtKey(Code code)
{
    const auto* key = find(code);
    return key ? std::optional(key->qt) : std::nullopt;
}

std::optional<KeyCodes::Code> KeyCodes::fromQtKey(int key)
{
    // The keypad's own key; the table knows the main one.
    if (key == Qt::Key_Enter)
        key = Qt::Key_Return;
    const auto* found = std::ranges::find(keys, key, &Key::qt);
    return found == keys.end() ? std::nullopt : std::optional(found->code);
}
