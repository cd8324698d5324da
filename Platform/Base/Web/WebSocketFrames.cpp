/*
 * Turns messages into masked frames for the server and cuts the received bytes back into messages.
 * `add` gathers bytes in `m_received`; `next` lets `nextFrame` take whole frames from its front
 * and joins fragments in `m_begun` until the final one. Both fields last between calls, so a
 * caller adds what has arrived and calls `next` until it answers nothing.
 */
#include "Platform/Base/Web/WebSocketFrames.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/AesCipher.h"

#include <QtEndian>

namespace {

// In bytes: 64 << 20 is 67,108,864. It limits a single frame and, once more, the joined fragments.
constexpr quint64 largestMessage = 64 << 20;
constexpr int shortLength = 125;
/// They announce a length of two or eight bytes.
constexpr int mark16 = 126;
constexpr int mark64 = 127;
constexpr uchar finalBit = 0x80;
constexpr uchar maskBit = 0x80;

template <class Number> QByteArray bigEndian(Number number)
{
    QByteArray bytes(sizeof number, 0);
    qToBigEndian(number, bytes.data());
    return bytes;
}

void require(bool isRight)
{
    if (!isRight)
        throw AppError("WebSocket", 1, "Protocol error");
}

bool isControl(WebSocketFrames::Kind kind) { return kind >= WebSocketFrames::Close; }

}

QByteArray WebSocketFrames::encoded(const Message& message)
{
    // A size of 300 is written as 0xFE (mask bit and 126), then 0x01 0x2C.
    const auto size = message.data.size();
    QByteArray frame(1, char(finalBit | message.kind));
    if (size <= shortLength)
        frame += char(maskBit | size);
    else if (size <= 0xffff)
        frame += char(maskBit | mark16) + bigEndian(quint16(size));
    else
        frame += char(maskBit | mark64) + bigEndian(quint64(size));
    const auto mask = AesCipher::randomBytes(4);
    frame += mask;
    const auto start = frame.size();
    frame += message.data;
    auto* masked = frame.data() + start;
    for (qsizetype index = 0; index < size; ++index)
        masked[index] = char(masked[index] ^ mask.at(index % 4));
    return frame;
}

std::optional<WebSocketFrames::Message> WebSocketFrames::next()
{
    bool isFinal = false;
    while (auto frame = nextFrame(isFinal)) {
        // Control frames may arrive between the fragments of a message, so they are handed out at
        // once and `m_begun` stays as it is.
        if (isControl(frame->kind)) {
            require(isFinal);
            return frame;
        }
        // A continuation needs a begun message, and a text or binary frame must not meet one.
        require((frame->kind == Continuation) == m_begun.has_value());
        if (m_begun)
            m_begun->data += frame->data;
        else
            m_begun = std::move(frame);
        require(quint64(m_begun->data.size()) <= largestMessage);
        if (isFinal)
            return std::exchange(m_begun, std::nullopt);
    }
    return std::nullopt;
}

std::optional<WebSocketFrames::Message> WebSocketFrames::nextFrame(bool& isFinal)
{
    if (m_received.size() < 2)
        return std::nullopt;
    const auto* bytes = reinterpret_cast<const uchar*>(m_received.constData());
    isFinal = bytes[0] & finalBit;
    // Reserved bits stay in the number, so a frame that sets one gives 16 or more and is refused
    // below.
    const auto kind = Kind(bytes[0] & ~finalBit);
    require((kind <= Binary || (kind >= Close && kind <= Pong)) && !(bytes[1] & maskBit));

    const int mark = bytes[1];
    const qsizetype start = 2 + (mark == mark16 ? 2 : mark == mark64 ? 8 : 0);
    if (m_received.size() < start)
        return std::nullopt;
    const quint64 size = mark == mark16 ? qFromBigEndian<quint16>(bytes + 2)
        : mark == mark64                ? qFromBigEndian<quint64>(bytes + 2)
                                        : mark;
    // Checked before the data is there, so a too long announcement fails without being gathered,
    // and the casts to qsizetype stay in range.
    require(size <= (isControl(kind) ? shortLength : largestMessage));
    // Nothing has been removed yet; the next call reads the same header again.
    if (quint64(m_received.size() - start) < size)
        return std::nullopt;
    Message frame { kind, m_received.mid(start, qsizetype(size)) };
    m_received.remove(0, start + qsizetype(size));
    return frame;
}
