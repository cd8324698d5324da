/*
 * Takes a snapshot of the keyboard mapping when constructed and answers from it which key gives a
 * symbol, and which symbol a key gives. The lookups meet in symbol(), which goes by layout and
 * level and chooses between the core table and the list read through Xkb for a later layout. The
 * modifiers that are down aren't part of the snapshot: the server is asked for them at each call.
 * The connection is only borrowed, so it has to stay open as long as the object is used.
 */
#include "Platform/Desktop/Input/XKeyboard.h"

#include "Platform/Base/Queues/WaitUntil.h"

#include <atomic>
#include <memory>
#include <X11/XKBlib.h>

namespace {

/// Of each layout: without and with Shift.
constexpr int levels = 2;

/// The table leaves out the capital of a letter that has only one entry.
xcb_keysym_t withoutCase(xcb_keysym_t symbol)
{
    // Covers A to Z alone: "Q" becomes "q", while an accented capital comes back unchanged, and
    // press() then looks no further.
    return symbol >= 'A' && symbol <= 'Z' ? symbol - 'A' + 'a' : symbol;
}

/// What each key gives in a layout, without and with Shift.
QList<xcb_keysym_t> symbolsIn(int layout)
{
    QList<xcb_keysym_t> symbols;
    // XkbKeycodeToKeysym wants a Display of Xlib, so one is opened beside the xcb connection and
    // closed on return. If that fails the list stays empty, and symbol() goes by the core table.
    const std::unique_ptr<Display, decltype(&XCloseDisplay)> display(
        XOpenDisplay(nullptr), XCloseDisplay);
    if (!display)
        return symbols;
    // Starts at 0, not at the first key code, so that code * levels + level is the index: key 38
    // has its symbols at 76 and 77.
    for (int code = 0; code <= 255; ++code) {
        const auto symbol = [&](int group, int level) {
            return xcb_keysym_t(XkbKeycodeToKeysym(display.get(), KeyCode(code), group, level));
        };
        // Return and the like are the same in all layouts, and are in the first only.
        const int group = symbol(layout, 0) == XCB_NO_SYMBOL ? 0 : layout;
        for (int level = 0; level < levels; ++level)
            symbols.append(symbol(group, level));
    }
    return symbols;
}

}

// The members are initialized in the order of their declaration, and the request for the table
// needs both codes. Both ends count: 8 to 255 are 248 keys.
XKeyboard::XKeyboard(const XDisplay& display)
    : m_connection(display.connection())
    , m_firstCode(xcb_get_setup(m_connection)->min_keycode)
    , m_lastCode(xcb_get_setup(m_connection)->max_keycode)
    , m_symbols(xcb_get_keyboard_mapping_reply(m_connection,
          xcb_get_keyboard_mapping(
              m_connection, xcb_keycode_t(m_firstCode), quint8(m_lastCode - m_firstCode + 1)),
          nullptr))
{
    // Without an answer the first layout is assumed.
    if (const auto pointer = display.pointer())
        m_layout = keyboardLayout(pointer->mask);
    if (m_layout >= 2)
        m_laterLayout = symbolsIn(m_layout);
}

std::optional<xcb_keycode_t> XKeyboard::keyCode(xcb_keysym_t symbol) const
{
    // The level is the outer loop, so a key that gives the symbol without Shift in any of these
    // layouts goes before one that needs Shift in the layout in use.
    for (int level = 0; level < levels; ++level) {
        for (const auto layout : { m_layout, 0, 1 }) {
            if (const auto code = keyCode(symbol, layout, level))
                return code;
        }
    }
    return std::nullopt;
}

std::optional<XKeyboard::Press> XKeyboard::press(xcb_keysym_t symbol) const
{
    for (int level = 0; level < levels; ++level) {
        if (const auto code = keyCode(symbol, m_layout, level))
            return Press { *code, level == 1 };
    }
    const auto letter = withoutCase(symbol);
    if (letter == symbol)
        return std::nullopt;
    const auto code = keyCode(letter, m_layout, 0);
    // If the key had another symbol for Shift, Shift would write that one and not the capital.
    const bool isAlone = code && this->symbol(*code, m_layout, 1) == XCB_NO_SYMBOL;
    return isAlone ? std::optional(Press { *code, true }) : std::nullopt;
}

std::optional<KeyCodes::Code> XKeyboard::named(xcb_keycode_t key, quint32 keyState) const
{
    // The state passed in decides, not m_layout: the layout may have been switched between the
    // two.
    for (const auto layout : { keyboardLayout(keyState), 0, 1 }) {
        // French keyboards, for one, write digits only with Shift.
        for (int level = 0; level < levels; ++level) {
            if (const auto code = KeyCodes::fromX11Key(symbol(key, layout, level)))
                return code;
        }
    }
    return std::nullopt;
}

QList<xcb_keycode_t> XKeyboard::freeKeys() const
{
    QList<xcb_keycode_t> keys;
    if (!m_symbols)
        return keys;
    for (int code = m_firstCode; code <= m_lastCode; ++code) {
        bool isFree = true;
        // A key that gives something only in another layout or with AltGr isn't free either, so
        // all columns have to be empty.
        for (int column = 0; column < m_symbols->keysyms_per_keycode; ++column)
            isFree = isFree && symbol(code, column) == XCB_NO_SYMBOL;
        if (isFree)
            keys.append(xcb_keycode_t(code));
    }
    return keys;
}

QList<xcb_keycode_t> XKeyboard::heldModifiers() const
{
    const OwnedReply<xcb_query_keymap_reply_t> down(
        xcb_query_keymap_reply(m_connection, xcb_query_keymap(m_connection), nullptr));
    const OwnedReply<xcb_get_modifier_mapping_reply_t> modifiers(xcb_get_modifier_mapping_reply(
        m_connection, xcb_get_modifier_mapping(m_connection), nullptr));
    QList<xcb_keycode_t> held;
    if (!down || !modifiers)
        return held;
    const auto* codes = xcb_get_modifier_mapping_keycodes(modifiers.get());
    // Locks stay as they are.
    for (const auto modifier : { XCB_MAP_INDEX_SHIFT, XCB_MAP_INDEX_CONTROL, XCB_MAP_INDEX_1,
             XCB_MAP_INDEX_4, XCB_MAP_INDEX_5 }) {
        for (int index = 0; index < modifiers->keycodes_per_modifier; ++index) {
            const auto code = codes[modifier * modifiers->keycodes_per_modifier + index];
            // The server answers with one bit for each key: key 50 is bit 2 of byte 6.
            const bool isDown = down->keys[code / 8] >> code % 8 & 1;
            // Unused places in the mapping are 0. A key may serve several modifiers, but is listed
            // once.
            if (code && isDown && !held.contains(code))
                held.append(code);
        }
    }
    return held;
}

QList<xcb_keycode_t> XKeyboard::modifiersAfterShortcut(std::chrono::milliseconds longest) const
{
    using Clock = std::chrono::steady_clock;
    constexpr auto longestPause = std::chrono::seconds(1);
    // Who steps through a list with Alt held presses one shortcut after the other.
    static std::atomic<Clock::time_point> heldOn;
    // Each call that ends with keys still down renews heldOn, so a series of shortcuts less than a
    // second apart waits only at its first.
    const bool areHeldOn = Clock::now() - heldOn.load() < longestPause;
    QList<xcb_keycode_t> held;
    // The condition fills `held` itself, so it keeps what the last look found.
    if (!waitUntil(areHeldOn ? std::chrono::milliseconds(0) : longest,
            [&] { return (held = heldModifiers()).isEmpty(); }))
        heldOn = Clock::now();
    return held;
}

xcb_keysym_t XKeyboard::symbol(int code, int column) const
{
    const bool isKey = code >= m_firstCode && code <= m_lastCode;
    if (!m_symbols || !isKey || column >= m_symbols->keysyms_per_keycode)
        return XCB_NO_SYMBOL;
    const auto* symbols = xcb_get_keyboard_mapping_keysyms(m_symbols.get());
    // With codes from 8 and 7 columns, column 1 of key 38 is at (38 - 8) * 7 + 1 = 211.
    return symbols[(code - m_firstCode) * m_symbols->keysyms_per_keycode + column];
}

xcb_keysym_t XKeyboard::symbol(int code, int layout, int level) const
{
    // The list has its own numbering, by key code from 0. Outside of it value() gives 0, which is
    // XCB_NO_SYMBOL.
    if (layout == m_layout && !m_laterLayout.isEmpty())
        return m_laterLayout.value(code * levels + level);
    // The second layout with Shift is column 1 * 2 + 1 = 3.
    return symbol(code, layout * levels + level);
}

std::optional<xcb_keycode_t> XKeyboard::keyCode(xcb_keysym_t symbol, int layout, int level) const
{
    // If several keys give the symbol, the one with the lowest code is taken.
    for (int code = m_firstCode; code <= m_lastCode; ++code) {
        if (this->symbol(code, layout, level) == symbol)
            return xcb_keycode_t(code);
    }
    return std::nullopt;
}
