/*
 * Reads the values that a settings program publishes in a property of its window, and watches them
 * for changes. Reading finds the window as the owner of a selection, parses the property's bytes
 * once and returns a snapshot, which the two lookups search. Following installs an event filter
 * that hands the handler to the main queue. The handler gets no values, so it has to read again to
 * see the new ones.
 */
#include "Platform/Desktop/Windows/XSettings.h"

#include "Platform/Base/Queues/MainQueue.h"

#include <QAbstractNativeEventFilter>
#include <QCoreApplication>
#include <QDataStream>

namespace {

constexpr auto selection = "_XSETTINGS_S0";
constexpr auto property = "_XSETTINGS_SETTINGS";

/// A text in the settings, filled up to a multiple of four bytes.
QByteArray readText(QDataStream& stream, quint32 length)
{
    // Checked before anything is allocated, as a damaged length could ask for gigabytes. The
    // status set here also ends the loop in read().
    constexpr quint32 longest = 1 << 16;
    if (length > longest) {
        stream.setStatus(QDataStream::ReadCorruptData);
        return {};
    }
    // The filling has to be read too, or the next field would begin in the wrong place: a length
    // of 5 takes 8 bytes from the stream and keeps 5.
    QByteArray text(qsizetype((length + 3) / 4 * 4), Qt::Uninitialized);
    if (stream.readRawData(text.data(), int(text.size())) != text.size())
        stream.setStatus(QDataStream::ReadPastEnd);
    text.truncate(length);
    return text;
}

class Follower : public QAbstractNativeEventFilter {
public:
    explicit Follower(std::function<void()> handler)
        : m_handler(std::move(handler))
    {
        QCoreApplication::instance()->installNativeEventFilter(this);
        followOwner();
    }

    bool nativeEventFilter(const QByteArray& type, void* message, qintptr*) override
    {
        const auto display
            = type == "xcb_generic_event_t" ? XDisplay::ofApplication() : std::optional<XDisplay>();
        if (!display)
            return false;
        const auto* event = static_cast<const xcb_generic_event_t*>(message);
        if (kindOf(*event) == XCB_PROPERTY_NOTIFY) {
            const auto* change = reinterpret_cast<const xcb_property_notify_event_t*>(event);
            if (change->window == m_owner && change->atom == display->atom(property))
                MainQueue::post(m_handler);
        } else if (kindOf(*event) == XCB_CLIENT_MESSAGE) {
            // A new settings program announces itself to the root window.
            const auto* announcement = reinterpret_cast<const xcb_client_message_event_t*>(event);
            if (announcement->type == display->atom("MANAGER")
                && announcement->data.data32[1] == display->atom(selection)) {
                // The new program has a window of its own, so changes would otherwise still be
                // awaited on the old one.
                followOwner();
                MainQueue::post(m_handler);
            }
        }
        // Qt handles the event as well, since it is only watched here.
        return false;
    }

private:
    void followOwner()
    {
        const auto display = XDisplay::ofApplication();
        // Without an owner this is no window at all, and no change matches until a program
        // announces itself.
        m_owner = display ? display->selectionOwner(selection) : xcb_window_t(XCB_WINDOW_NONE);
        if (m_owner != XCB_WINDOW_NONE)
            display->follow(m_owner);
    }

    std::function<void()> m_handler;
    xcb_window_t m_owner = XCB_WINDOW_NONE;
};

}

XSettings XSettings::read(const XDisplay& display)
{
    XSettings settings;
    const auto owner = display.selectionOwner(selection);
    const auto contents = owner == XCB_WINDOW_NONE ? QByteArray() : display.bytes(owner, property);
    if (contents.isEmpty())
        return settings;
    QDataStream stream(contents);
    // The first byte tells the order of the bytes in all numbers that follow, so it has to be set
    // before the count is read.
    stream.setByteOrder(contents[0] == 0 ? QDataStream::LittleEndian : QDataStream::BigEndian);
    constexpr int toCount = 8;
    stream.skipRawData(toCount);
    quint32 count = 0;
    stream >> count;
    for (; count > 0 && stream.status() == QDataStream::Ok; --count) {
        enum Kind : quint8 { Number, Text, Color };
        quint8 kind = 0;
        quint8 unused = 0;
        quint16 nameLength = 0;
        quint32 changeNumber = 0;
        stream >> kind >> unused >> nameLength;
        const auto name = readText(stream, nameLength);
        stream >> changeNumber;
        if (kind == Number) {
            qint32 number = 0;
            stream >> number;
            settings.m_numbers.insert(name, number);
        } else if (kind == Text) {
            quint32 length = 0;
            stream >> length;
            settings.m_texts.insert(name, QString::fromUtf8(readText(stream, length)));
        } else if (kind == Color) {
            // Colours aren't kept, but their 8 bytes must be passed over to reach the next entry.
            stream.skipRawData(4 * sizeof(quint16));
        } else {
            // The length of an unknown kind can't be told, so the next entry can't be found. Those
            // before it are kept.
            break;
        }
    }
    return settings;
}

void XSettings::follow(std::function<void()> handler)
{
    // For as long as the process runs.
    new Follower(std::move(handler));
}

std::optional<QString> XSettings::text(const QByteArray& name) const
{
    const auto found = m_texts.constFind(name);
    return found == m_texts.constEnd() ? std::nullopt : std::optional(*found);
}

std::optional<int> XSettings::number(const QByteArray& name) const
{
    const auto found = m_numbers.constFind(name);
    return found == m_numbers.constEnd() ? std::nullopt : std::optional(*found);
}
