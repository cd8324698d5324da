#include "Platform/Desktop/Input/InputPoster.h"

#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Base/Values/KeyCodes.h"
#include "Platform/Desktop/Input/XKeyboard.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <xcb/xtest.h>

using namespace std::chrono_literals;

namespace {

using Kind = InputPoster::Record::Kind;

class X11InputPoster : public InputPoster {
public:
    bool post(const QList<Record>& records) override
    {
        std::scoped_lock lock(m_mutex);
        if (!connect() || !m_display->has(xcb_test_id))
            return false;

        m_pointer.reset();
        // Neither keys nor buttons: what the user holds makes no difference.
        if (std::ranges::all_of(
                records, [](const Record& record) { return record.kind == Kind::Move; })) {
            for (const auto& record : records)
                moveTo(record.point);
            waitForServer();
            return true;
        }

        const XKeyboard keyboard(*m_display);
        QList<Keys> keys;
        for (const auto& record : records) {
            const auto found = keysOf(record, keyboard);
            if (!found)
                return false;
            keys.append(*found);
        }

        // A modifier that is posted itself stays as it is posted.
        auto held = keyboard.heldModifiers();
        held.removeIf([&](xcb_keycode_t code) { return keys.contains(Keys { code, {} }); });
        for (const auto code : held)
            fake(XCB_KEY_RELEASE, code);
        for (int index = 0; index < records.size(); ++index) {
            post(records[index], keys[index]);
            const bool isClickOver = records[index].kind == Kind::ButtonUp
                && records.value(index + 1).kind != Kind::ButtonDown;
            if (isClickOver)
                waitForClick(records[index].point);
        }
        for (const auto code : held)
            fake(XCB_KEY_PRESS, code);
        waitForServer();
        return true;
    }

    bool isHeld(int button) override
    {
        std::scoped_lock lock(m_mutex);
        if (!connect())
            return false;
        const auto pointer = m_display->pointer();
        return pointer && pointer->mask & XCB_BUTTON_MASK_1 << (button - 1);
    }

private:
    bool connect()
    {
        if (!m_display || xcb_connection_has_error(m_display->connection()))
            m_display = XDisplay::open();
        return m_display.has_value();
    }

    /// Whoever asks next, on a connection of its own, sees the pointer where it is now.
    void waitForServer() const { m_display->pointer(); }

    /// A window manager may look at a click before it lets the program have it, and keys would
    /// overtake it. Meanwhile the pointer doesn't move.
    void waitForClick(const QPoint& point)
    {
        constexpr auto longestLook = 200ms;
        moveTo(point + QPoint(point.x() > 0 ? -1 : 1, 0));
        waitUntil(
            longestLook,
            [&] {
                const auto pointer = m_display->pointer();
                return !pointer || QPoint(pointer->root_x, pointer->root_y) != point;
            },
            1ms);
        moveTo(point);
    }

    struct Keys {
        xcb_keycode_t key = 0;
        QList<xcb_keycode_t> modifiers {};

        bool operator==(const Keys&) const = default;
    };

    /// Nothing when the keyboard lacks one.
    static std::optional<Keys> keysOf(const Record& record, const XKeyboard& keyboard)
    {
        Keys keys;
        if (record.kind == Kind::KeyDown || record.kind == Kind::KeyUp) {
            const auto code = keyboard.keyCode(record.key);
            if (!code)
                return std::nullopt;
            keys.key = *code;
        }
        for (const auto modifier :
            { KeyCodes::Shift, KeyCodes::Control, KeyCodes::Option, KeyCodes::Command }) {
            if (!(record.modifiers & modifier))
                continue;
            const auto code = keyboard.keyCode(*KeyCodes::x11Key(modifier));
            if (!code)
                return std::nullopt;
            keys.modifiers.append(*code);
        }
        return keys;
    }

    void post(const Record& record, const Keys& keys)
    {
        const bool isDown = record.kind == Kind::KeyDown || record.kind == Kind::ButtonDown;
        const bool isUp = record.kind == Kind::KeyUp || record.kind == Kind::ButtonUp;
        if (isDown) {
            for (const auto code : keys.modifiers)
                fake(XCB_KEY_PRESS, code);
        }
        postAlone(record, keys.key);
        if (isUp) {
            for (const auto code : keys.modifiers)
                fake(XCB_KEY_RELEASE, code);
        }
    }

    void postAlone(const Record& record, xcb_keycode_t code)
    {
        const auto button = quint8(record.button);
        switch (record.kind) {
        case Kind::KeyDown:
            // As in a shortcut that was just used: another press of a key that is down is lost.
            fake(XCB_KEY_RELEASE, code);
            fake(XCB_KEY_PRESS, code);
            break;
        case Kind::KeyUp: fake(XCB_KEY_RELEASE, code); break;
        case Kind::ButtonDown:
            moveTo(record.point);
            fake(XCB_BUTTON_PRESS, button);
            break;
        case Kind::ButtonUp:
            moveTo(record.point);
            fake(XCB_BUTTON_RELEASE, button);
            break;
        case Kind::Move: moveTo(record.point); break;
        case Kind::Wheel:
            fake(XCB_BUTTON_PRESS, button);
            fake(XCB_BUTTON_RELEASE, button);
            break;
        }
    }

    /// Some programs take any movement with a held button for the beginning of a drag.
    void moveTo(const QPoint& point)
    {
        if (std::exchange(m_pointer, point) != point)
            fake(XCB_MOTION_NOTIFY, 0, point);
    }

    void fake(quint8 type, quint8 detail, const QPoint& point = {}) const
    {
        // The server stops the pointer at the edge of the screens.
        using Limits = std::numeric_limits<qint16>;
        const auto coordinate = [](int number) {
            return qint16(std::clamp<int>(number, Limits::min(), Limits::max()));
        };
        xcb_test_fake_input(m_display->connection(), type, detail, XCB_CURRENT_TIME,
            m_display->root(), coordinate(point.x()), coordinate(point.y()), 0);
    }

    std::mutex m_mutex;
    std::optional<XDisplay> m_display;
    /// Where the records before have left the pointer.
    std::optional<QPoint> m_pointer;
};

}

void InputPoster::waitForShortcut()
{
    if (const auto display = XDisplay::open())
        XKeyboard(*display).modifiersAfterShortcut(300ms);
}

InputPoster& InputPoster::real()
{
    static auto* poster = new X11InputPoster;
    return *poster;
}
