#pragma once

#include "Platform/Base/Values/KeyCodes.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <chrono>

/// The user's keyboard as it is at one moment.
class XKeyboard {
public:
    explicit XKeyboard(const XDisplay& display);

    /// Which of the user's layouts is in use, from 0.
    int layout() const { return m_layout; }

    struct Press {
        xcb_keycode_t key;
        bool needsShift;
    };

    /// The key that gives this now, else in another of the user's layouts: programs look there too
    /// when a shortcut is pressed. For what needs Shift, the key alone.
    std::optional<xcb_keycode_t> keyCode(xcb_keysym_t symbol) const;
    /// What writes this in the layout that is in use.
    std::optional<Press> press(xcb_keysym_t symbol) const;
    /// The number by which shortcuts name the key, whatever is held with it. The layout that the
    /// state of the keys tells comes before the others.
    std::optional<KeyCodes::Code> named(xcb_keycode_t key, quint32 keyState) const;
    /// Keys that give nothing.
    QList<xcb_keycode_t> freeKeys() const;
    /// The keys of Shift, Ctrl, Alt and Super that are down.
    QList<xcb_keycode_t> heldModifiers() const;
    /// Waits until the user has let go of them, as soon after a shortcut, and answers those that
    /// are held for longer. What is let go just while a program releases and presses it for a
    /// moment would stay down for all others.
    QList<xcb_keycode_t> modifiersAfterShortcut(std::chrono::milliseconds longest) const;

private:
    xcb_keysym_t symbol(int code, int column) const;
    xcb_keysym_t symbol(int code, int layout, int level) const;
    std::optional<xcb_keycode_t> keyCode(xcb_keysym_t symbol, int layout, int level) const;

    xcb_connection_t* m_connection;
    int m_firstCode;
    int m_lastCode;
    int m_layout = 0;
    OwnedReply<xcb_get_keyboard_mapping_reply_t> m_symbols;
    /// Of the layout in use when it is the third or fourth: in `m_symbols` nobody can tell these
    /// from what AltGr writes in the first two.
    QList<xcb_keysym_t> m_laterLayout;
};
