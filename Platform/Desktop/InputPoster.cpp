/*
 * Sends key and button events to the X server through its test extension, and tells whether a
 * mouse button is down. A batch is translated as a whole against one snapshot of the keyboard;
 * only then are the user's modifiers released, the records sent in their order and the modifiers
 * pressed again. The connection is opened at first use, kept between calls and replaced once it
 * has failed. One mutex guards it together with the remembered place of the pointer.
 */
#include "Platform/Desktop/InputPoster.h"

#include "Platform/Desktop/XDisplay.h"

#include <mutex>
#include <xcb/xcb_keysyms.h>
#include <xcb/xtest.h>

namespace {

/// The keyboard as it is at one moment.
class Keyboard {
public:
    // The table of symbols belongs to the connection of this display, so a Keyboard mustn't be
    // used after the display is closed or replaced.
    explicit Keyboard(const XDisplay& display)
        : m_connection(display.connection())
        , m_symbols(xcb_key_symbols_alloc(m_connection), &xcb_key_symbols_free)
    {
        if (const auto pointer = display.pointer())
            m_layout = keyboardLayout(pointer->mask);
    }

    /// The key that gives this now, else in another of the user's layouts: programs look there too
    /// when a shortcut is pressed.
    std::optional<xcb_keycode_t> keyCode(xcb_keysym_t symbol) const
    {
        constexpr auto levels = 2;
        // Only the columns without Shift are searched, 0 for the first layout and 2 for the
        // second.
        for (const auto layout : { m_layout, 0, 1 }) {
            if (const auto code = keyCode(symbol, layout * levels))
                return code;
        }
        return std::nullopt;
    }

    /// The keys of Shift, Ctrl, Alt and Super that are down.
    QList<xcb_keycode_t> heldModifiers() const
    {
        const OwnedReply<xcb_query_keymap_reply_t> down(
            xcb_query_keymap_reply(m_connection, xcb_query_keymap(m_connection), nullptr));
        const OwnedReply<xcb_get_modifier_mapping_reply_t> modifiers(xcb_get_modifier_mapping_reply(
            m_connection, xcb_get_modifier_mapping(m_connection), nullptr));
        QList<xcb_keycode_t> held;
        // Without both answers nothing counts as held, and post() then neither releases nor
        // presses a modifier of the user's.
        if (!down || !modifiers)
            return held;
        const auto* codes = xcb_get_modifier_mapping_keycodes(modifiers.get());
        // Locks stay as they are.
        for (const auto modifier : { XCB_MAP_INDEX_SHIFT, XCB_MAP_INDEX_CONTROL, XCB_MAP_INDEX_1,
                 XCB_MAP_INDEX_4, XCB_MAP_INDEX_5 }) {
            for (int index = 0; index < modifiers->keycodes_per_modifier; ++index) {
                const auto code = codes[modifier * modifiers->keycodes_per_modifier + index];
                // One bit for each key: key 37 is bit 5 of byte 4.
                const bool isDown = down->keys[code / 8] >> code % 8 & 1;
                // 0 marks an unused place. A key listed under two modifiers is still released and
                // pressed only once.
                if (code && isDown && !held.contains(code))
                    held.append(code);
            }
        }
        return held;
    }

private:
    std::optional<xcb_keycode_t> keyCode(xcb_keysym_t symbol, int column) const
    {
        const auto* setup = xcb_get_setup(m_connection);
        // An int, because the last code may be 255, after which an xcb_keycode_t would start again
        // at 0 and the loop would never end.
        for (int code = setup->min_keycode; code <= setup->max_keycode; ++code) {
            if (xcb_key_symbols_get_keysym(m_symbols.get(), xcb_keycode_t(code), column) == symbol)
                return xcb_keycode_t(code);
        }
        return std::nullopt;
    }

    xcb_connection_t* m_connection;
    std::unique_ptr<xcb_key_symbols_t, decltype(&xcb_key_symbols_free)> m_symbols;
    int m_layout = 0;
};

class X11InputPoster : public InputPoster {
public:
    bool post(const QList<Record>& records) override
    {
        std::scoped_lock lock(m_mutex);
        if (!connect() || !hasTestExtension())
            return false;

        const Keyboard keyboard(*m_display);
        QList<xcb_keycode_t> codes;
        // All keys are looked up before the first event goes out. One that the keyboard lacks
        // refuses the whole batch, and no key is left down halfway.
        for (const auto& record : records) {
            // A button gets 0 as a value, not an empty optional. It passes the check below and
            // keeps `codes` in step with `records`.
            const auto code = isKey(record) ? keyboard.keyCode(record.key) : xcb_keycode_t(0);
            if (!code)
                return false;
            codes.append(*code);
        }

        // A modifier that is posted itself stays as it is posted.
        auto held = keyboard.heldModifiers();
        // If the user holds Shift and the records press and release it, pressing it again at the
        // end would undo their release.
        held.removeIf([&](xcb_keycode_t code) { return codes.contains(code); });
        for (const auto code : held)
            fake(XCB_KEY_RELEASE, code);
        // The user may have moved the pointer since the last batch, so the first button event has
        // to place it anew.
        m_pointer.reset();
        for (int index = 0; index < records.size(); ++index)
            post(records[index], codes[index]);
        for (const auto code : held)
            fake(XCB_KEY_PRESS, code);
        // xcb collects requests, and without this they could wait for a later call.
        xcb_flush(m_display->connection());
        return true;
    }

    bool isHeld(int button) override
    {
        std::scoped_lock lock(m_mutex);
        if (!connect())
            return false;
        const auto pointer = m_display->pointer();
        // Buttons count from 1: for button 3 the mask of the first, 256, moves by two bits to
        // 1024.
        return pointer && pointer->mask & XCB_BUTTON_MASK_1 << (button - 1);
    }

private:
    // Called with the mutex held, and before anything that uses m_display. A connection of xcb
    // that has failed never recovers, so it is replaced.
    bool connect()
    {
        if (!m_display || xcb_connection_has_error(m_display->connection()))
            m_display = XDisplay::open();
        return m_display.has_value();
    }

    bool hasTestExtension() const
    {
        const auto* extension = xcb_get_extension_data(m_display->connection(), &xcb_test_id);
        return extension && extension->present;
    }

    static bool isKey(const Record& record)
    {
        return record.kind == Record::Kind::KeyDown || record.kind == Record::Kind::KeyUp;
    }

    void post(const Record& record, xcb_keycode_t code)
    {
        switch (record.kind) {
        case Record::Kind::KeyDown: fake(XCB_KEY_PRESS, code); break;
        case Record::Kind::KeyUp: fake(XCB_KEY_RELEASE, code); break;
        case Record::Kind::ButtonDown:
            moveTo(record.point);
            fake(XCB_BUTTON_PRESS, quint8(record.button));
            break;
        case Record::Kind::ButtonUp:
            moveTo(record.point);
            fake(XCB_BUTTON_RELEASE, quint8(record.button));
            break;
        }
    }

    /// Some programs take any movement with a held button for the beginning of a drag.
    void moveTo(const QPoint& point)
    {
        // An empty m_pointer differs from every point, so the first button event moves. Down and
        // up at (10, 20) make one movement, up at (30, 20) adds a second.
        if (std::exchange(m_pointer, point) != point)
            fake(XCB_MOTION_NOTIFY, 0, point);
    }

    void fake(quint8 type, quint8 detail, const QPoint& point = {}) const
    {
        // The protocol has 16 bits for a coordinate. For keys and buttons the point stays at its
        // default, since only a movement needs it.
        xcb_test_fake_input(m_display->connection(), type, detail, XCB_CURRENT_TIME,
            m_display->root(), qint16(point.x()), qint16(point.y()), 0);
    }

    std::mutex m_mutex;
    std::optional<XDisplay> m_display;
    /// Where the records before have left the pointer.
    std::optional<QPoint> m_pointer;
};

}

InputPoster& InputPoster::real()
{
    // Never deleted, so the reference stays valid until the process ends, also in destructors of
    // other statics.
    static auto* poster = new X11InputPoster;
    return *poster;
}
