/*
 * Translates shortcuts between written text, key codes with modifiers, and Qt's key combinations.
 * One table, built at first use, holds for each key its code, the name to show, its equivalent and
 * other words for it. Reading and writing both search this table and share the list of modifier
 * glyphs, so what is shown can be read again.
 */
#include "Common/Views/KeyboardShortcut.h"

#include "Platform/Base/Values/ComposedText.h"

#include <algorithm>
#include <array>
#include <QStringList>

namespace {

struct Glyph {
    char16_t character;
    KeyCodes::Modifier modifier;
};
/// In the order of writing.
constexpr std::array glyphs { Glyph { u'⌃', KeyCodes::Control }, Glyph { u'⌥', KeyCodes::Option },
    Glyph { u'⇧', KeyCodes::Shift }, Glyph { u'⌘', KeyCodes::Command } };

// `parse` turns its input into upper case but not these entries, so names and words must be in
// upper case to be found.
struct Key {
    KeyCodes::Code code;
    QString name;
    QString equivalent;
    /// Also read.
    QStringList words {};
};

// The list doesn't change after it is built, so the pointers that `find` returns stay valid.
const QList<Key>& keys()
{
    static const auto keys = [] {
        QList<Key> keys {
            { 36, "↩", "\r", { "RETURN", "ENTER" } },
            { 48, "⇥", "\t", { "TAB" } },
            { 49, "␣", " ", { "SPACE" } },
            { 51, "⌫", "\x7f", { "DELETE", "BACKSPACE" } },
            { 53, "⎋", "\x1b", { "ESC", "ESCAPE" } },
            { 115, "↖", QChar(0xf729), { "HOME" } },
            { 116, "⇞", QChar(0xf72c), { "PAGEUP" } },
            { 117, "⌦", QChar(0xf728), { "FORWARDDELETE" } },
            { 119, "↘", QChar(0xf72b), { "END" } },
            { 121, "⇟", QChar(0xf72d), { "PAGEDOWN" } },
            { 123, "←", QChar(0xf702), { "LEFT" } },
            { 124, "→", QChar(0xf703), { "RIGHT" } },
            { 125, "↓", QChar(0xf701), { "DOWN" } },
            { 126, "↑", QChar(0xf700), { "UP" } },
        };
        // The position gives the number of the key, as the codes follow no order: 122 comes first
        // and is F1 with 0xf704, 111 comes last and is F12 with 0xf70f.
        constexpr std::array<KeyCodes::Code, 12> functionKeys { 122, 120, 99, 118, 96, 97, 98, 100,
            101, 109, 103, 111 };
        constexpr char16_t firstEquivalent = 0xf704;
        for (size_t index = 0; index < functionKeys.size(); ++index)
            keys.append({ functionKeys[index], "F" + QString::number(index + 1),
                QChar(char16_t(firstEquivalent + index)) });
        // The others are called by the character that they write.
        for (KeyCodes::Code code = 0; code <= 50; ++code) {
            const auto key = KeyCodes::qtKey(code);
            // Keys from the list above, such as 36 and 48, keep their sign and aren't entered
            // twice.
            if (!key || std::ranges::find(keys, code, &Key::code) != keys.end())
                continue;
            // For letters and digits, Qt's key value is the character itself, with letters in
            // upper case. The equivalent is the lower-case one.
            const QString name = QChar(*key);
            keys.append({ code, name, name.toLower() });
        }
        return keys;
    }();
    return keys;
}

const Key* find(KeyCodes::Code code)
{
    const auto found = std::ranges::find(keys(), code, &Key::code);
    return found == keys().end() ? nullptr : &*found;
}

}

std::optional<KeyboardShortcut> KeyboardShortcut::parse(const QString& text)
{
    // A composed character must not be cut apart.
    auto rest = composed(text);
    quint64 modifiers = 0;
    while (!rest.isEmpty()) {
        const auto glyph = std::ranges::find(glyphs, rest.front().unicode(), &Glyph::character);
        if (glyph == glyphs.end())
            break;
        // Modifiers may come in any order, and a repeated one changes nothing.
        modifiers |= glyph->modifier;
        rest.remove(0, 1);
    }
    // "⌘⌥esc" leaves "ESC", which is a word of key 53, and is shown as "⌥⌘⎋". If nothing is left
    // after the modifiers, no key matches and there is no shortcut.
    const auto name = rest.toUpper();
    const auto key = std::ranges::find_if(
        keys(), [&](const Key& key) { return key.name == name || key.words.contains(name); });
    if (key == keys().end())
        return std::nullopt;
    const KeyboardShortcut shortcut(key->code, modifiers);
    return shortcut.isValid() ? std::optional(shortcut) : std::nullopt;
}

QString KeyboardShortcut::displayString() const
{
    QString text;
    for (const auto& glyph : glyphs) {
        if (modifierFlags & glyph.modifier)
            text.append(QChar(glyph.character));
    }
    const auto* key = find(keyCode);
    // A code that the table lacks still gives a text, but `parse` doesn't read that one back.
    return text + (key ? key->name : QStringLiteral("?"));
}

QString KeyboardShortcut::keyEquivalent() const
{
    const auto* key = find(keyCode);
    return key ? key->equivalent : QString();
}

QKeyCombination KeyboardShortcut::keyCombination() const
{
    Qt::KeyboardModifiers held;
    // Command becomes Qt's Control, and Control becomes Meta: ⌘C is Ctrl+C here. Swapping only one
    // of them would make two different shortcuts the same.
    held.setFlag(Qt::ControlModifier, modifierFlags & KeyCodes::Command);
    held.setFlag(Qt::AltModifier, modifierFlags & KeyCodes::Option);
    held.setFlag(Qt::MetaModifier, modifierFlags & KeyCodes::Control);
    held.setFlag(Qt::ShiftModifier, modifierFlags & KeyCodes::Shift);
    return QKeyCombination(held, Qt::Key(KeyCodes::qtKey(keyCode).value_or(Qt::Key_Question)));
}

bool KeyboardShortcut::isValid() const
{
    // Shift alone isn't enough, as it also writes capitals: ⇧A is refused, ⇧⌘A is accepted.
    return modifierFlags & (KeyCodes::Control | KeyCodes::Option | KeyCodes::Command);
}

std::optional<KeyCodes::Code> KeyboardShortcut::keyCodeOf(const QString& keyEquivalent)
{
    // The comparison is exact. Letters are stored in lower case, so a capital finds nothing.
    const auto found = std::ranges::find(keys(), keyEquivalent, &Key::equivalent);
    return found == keys().end() ? std::nullopt : std::optional(found->code);
}
