#include "Platform/Desktop/Input/KeyMonitor.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Input/XKeyboard.h"

#include <atomic>
#include <thread>
#include <xcb/record.h>

namespace {

using Press = KeyMonitor::Press;

quint64 heldModifiers(quint32 keyState)
{
    quint64 modifiers = 0;
    if (keyState & XCB_MOD_MASK_SHIFT)
        modifiers |= KeyCodes::Shift;
    if (keyState & XCB_MOD_MASK_CONTROL)
        modifiers |= KeyCodes::Command;
    if (keyState & XCB_MOD_MASK_1)
        modifiers |= KeyCodes::Option;
    if (keyState & XCB_MOD_MASK_4)
        modifiers |= KeyCodes::Control;
    return modifiers;
}

/// One start of the monitor. The server sends its record over a connection that can do nothing else
/// meanwhile, so another one ends it.
class Recording : public std::enable_shared_from_this<Recording> {
public:
    Recording(XDisplay control, XDisplay record, KeyMonitor::Handler handler)
        : m_control(std::move(control))
        , m_record(std::move(record))
        , m_handler(std::move(handler))
        , m_context(xcb_generate_id(m_control.connection()))
    {
    }

    bool start()
    {
        auto* connection = m_control.connection();
        if (!m_control.has(xcb_record_id))
            return false;
        const xcb_record_client_spec_t everybody = XCB_RECORD_CS_ALL_CLIENTS;
        xcb_record_range_t keys = {};
        keys.device_events = { XCB_KEY_PRESS, XCB_KEY_RELEASE };
        const OwnedReply<xcb_generic_error_t> error(xcb_request_check(connection,
            xcb_record_create_context_checked(connection, m_context, 0, 1, 1, &everybody, &keys)));
        if (error)
            return false;
        std::thread([self = shared_from_this()] { self->listen(); }).detach();
        return true;
    }

    void stop()
    {
        m_isStopped = true;
        // The thread may not have begun to listen yet; without the context it never does.
        xcb_record_disable_context(m_control.connection(), m_context);
        xcb_record_free_context(m_control.connection(), m_context);
        xcb_flush(m_control.connection());
    }

private:
    void listen()
    {
        auto* connection = m_record.connection();
        m_keyboard.emplace(m_control);
        const auto cookie = xcb_record_enable_context(connection, m_context);
        constexpr quint8 endOfData = 5;
        while (const OwnedReply<xcb_record_enable_context_reply_t> reply {
            xcb_record_enable_context_reply(connection, cookie, nullptr) }) {
            if (reply->category == endOfData)
                break;
            const auto* data = xcb_record_enable_context_data(reply.get());
            const auto length = size_t(xcb_record_enable_context_data_length(reply.get()));
            constexpr auto eventSize = sizeof(xcb_key_press_event_t);
            for (size_t offset = 0; offset + eventSize <= length; offset += eventSize) {
                const auto* event = reinterpret_cast<const xcb_key_press_event_t*>(data + offset);
                if (event->response_type == XCB_KEY_PRESS)
                    hear(event->detail, event->state);
                else if (event->response_type == XCB_KEY_RELEASE && m_heldKey == event->detail)
                    m_heldKey.reset();
            }
        }
    }

    void hear(xcb_keycode_t key, quint32 state)
    {
        const bool isRepeated = m_heldKey == key;
        m_heldKey = key;
        // The record doesn't tell the layout.
        const auto pointer = m_control.pointer();
        const auto layoutState = pointer ? quint32(pointer->mask) : state;
        readChangedKeyboard(keyboardLayout(layoutState));
        const auto code = m_keyboard->named(key, layoutState);
        if (!code)
            return;
        const Press press { .key = *code,
            .modifiers = heldModifiers(state),
            .isCapsLockOn = bool(state & XCB_MOD_MASK_LOCK),
            .isRepeated = isRepeated };
        MainQueue::post([self = shared_from_this(), press] {
            if (!self->m_isStopped)
                self->m_handler(press);
        });
    }

    /// The server tells every connection when a key has got another meaning.
    void readChangedKeyboard(int layout)
    {
        bool hasChanged = m_keyboard->layout() != layout;
        while (const OwnedReply<xcb_generic_event_t> event {
            xcb_poll_for_event(m_control.connection()) })
            hasChanged = hasChanged || kindOf(*event) == XCB_MAPPING_NOTIFY;
        if (hasChanged)
            m_keyboard.emplace(m_control);
    }

    const XDisplay m_control;
    const XDisplay m_record;
    const KeyMonitor::Handler m_handler;
    const xcb_record_context_t m_context;
    // Used by the thread only.
    std::optional<XKeyboard> m_keyboard;
    /// Only the key that was pressed last repeats.
    std::optional<xcb_keycode_t> m_heldKey;
    std::atomic<bool> m_isStopped = false;
};

class X11KeyMonitor : public KeyMonitor {
public:
    Disposable start(Handler handler) override
    {
        auto control = XDisplay::open();
        auto record = XDisplay::open();
        if (!control || !record)
            return {};
        const auto recording = std::make_shared<Recording>(
            std::move(*control), std::move(*record), std::move(handler));
        if (!recording->start()) {
            Log::warning("[KeyMonitor] The X server records no keys");
            return {};
        }
        return Disposable([recording] { recording->stop(); });
    }
};

}

KeyMonitor& KeyMonitor::real()
{
    static auto* monitor = new X11KeyMonitor;
    return *monitor;
}
