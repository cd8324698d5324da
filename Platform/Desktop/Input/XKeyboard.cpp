#include "Platform/Desktop/Input/XKeyboard.h"

namespace {

/// Of each layout: without and with Shift.
constexpr int levels = 2;

/// The table leaves out the capital of a letter that has only one entry.
xcb_keysym_t withoutCase(xcb_keysym_t symbol)
{
    return symbol >= 'A' && symbol <= 'Z' ? symbol - 'A' + 'a' : symbol;
}

}

XKeyboard::XKeyboard(const XDisplay& display)
    : m_connection(display.connection())
    , m_firstCode(xcb_get_setup(m_connection)->min_keycode)
    , m_lastCode(xcb_get_setup(m_connection)->max_keycode)
    , m_symbols(xcb_get_keyboard_mapping_reply(m_connection,
          xcb_get_keyboard_mapping(
              m_connection, xcb_keycode_t(m_firstCode), quint8(m_lastCode - m_firstCode + 1)),
          nullptr))
{
    if (const auto pointer = display.pointer())
        m_layout = keyboardLayout(pointer->mask);
}

std::optional<xcb_keycode_t> XKeyboard::keyCode(xcb_keysym_t symbol) const
{
    for (int level = 0; level < levels; ++level) {
        for (const auto layout : { m_layout, 0, 1 }) {
            if (const auto code = keyCode(symbol, layout * levels + level))
                return code;
        }
    }
    return std::nullopt;
}

std::optional<XKeyboard::Press> XKeyboard::press(xcb_keysym_t symbol) const
{
    for (int level = 0; level < levels; ++level) {
        const auto code = keyCode(symbol, m_layout * levels + level);
        if (code && isKnownInLayout(*code))
            return Press { *code, level == 1 };
    }
    const auto letter = withoutCase(symbol);
    if (letter == symbol)
        return std::nullopt;
    const auto code = keyCode(letter, m_layout * levels);
    const bool isAlone = code && isKnownInLayout(*code)
        && this->symbol(*code, m_layout * levels + 1) == XCB_NO_SYMBOL;
    return isAlone ? std::optional(Press { *code, true }) : std::nullopt;
}

std::optional<KeyCodes::Code> XKeyboard::named(xcb_keycode_t key, quint32 keyState) const
{
    for (const auto layout : { keyboardLayout(keyState), 0, 1 }) {
        // French keyboards, for one, write digits only with Shift.
        for (int level = 0; level < levels; ++level) {
            if (const auto code = KeyCodes::fromX11Key(symbol(key, layout * levels + level)))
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
            const bool isDown = down->keys[code / 8] >> code % 8 & 1;
            if (code && isDown && !held.contains(code))
                held.append(code);
        }
    }
    return held;
}

xcb_keysym_t XKeyboard::symbol(int code, int column) const
{
    const bool isKey = code >= m_firstCode && code <= m_lastCode;
    if (!m_symbols || !isKey || column >= m_symbols->keysyms_per_keycode)
        return XCB_NO_SYMBOL;
    const auto* symbols = xcb_get_keyboard_mapping_keysyms(m_symbols.get());
    return symbols[(code - m_firstCode) * m_symbols->keysyms_per_keycode + column];
}

bool XKeyboard::isKnownInLayout(int code) const
{
    return m_layout < 2 || symbol(code, (m_layout + 1) * levels) == XCB_NO_SYMBOL;
}

std::optional<xcb_keycode_t> XKeyboard::keyCode(xcb_keysym_t symbol, int column) const
{
    for (int code = m_firstCode; code <= m_lastCode; ++code) {
        if (this->symbol(code, column) == symbol)
            return xcb_keycode_t(code);
    }
    return std::nullopt;
}
