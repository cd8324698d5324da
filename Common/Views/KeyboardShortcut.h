#pragma once

#include "Platform/Base/Values/KeyCodes.h"

#include <optional>
#include <QKeyCombination>
#include <QString>

/// A key with the modifiers that are held, and the text in which menu items store it: "⌃⌥⇧⌘K".
class KeyboardShortcut {
public:
    KeyboardShortcut(KeyCodes::Code keyCode, quint64 modifierFlags)
        : keyCode(keyCode)
        , modifierFlags(modifierFlags)
    {
    }

    /// Nothing unless the text is one valid shortcut with a known key.
    static std::optional<KeyboardShortcut> parse(const QString& text);

    KeyCodes::Code keyCode;
    /// May hold more than the four modifiers; only equality looks at the rest.
    quint64 modifierFlags;

    bool operator==(const KeyboardShortcut&) const = default;

    /// The stored text; "?" stands for a key without a name.
    QString displayString() const;
    /// What a menu entry calls the key; empty for one without a name.
    QString keyEquivalent() const;
    quint64 keyEquivalentModifierMask() const { return modifierFlags & KeyCodes::allModifiers; }
    /// For Qt's menus and texts; "Ctrl+?" for a key without a name.
    QKeyCombination keyCombination() const;
    /// Shift alone, or nothing, would take a key away from typing.
    bool isValid() const;

    /// The key that a menu entry calls this.
    static std::optional<KeyCodes::Code> keyCodeOf(const QString& keyEquivalent);
};
