#pragma once

#include "Platform/Base/Values/Value.h"
#include "Platform/Base/Web/HttpClient.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <QString>

/// Sends records as JSON, one after the other, in the background. A record that can't be delivered
/// is dropped in silence.
class EventSender {
public:
    EventSender(QString url, HttpHeaders headers);

    void send(const Value& record);
    /// Waits for what is still on its way, but no longer than this.
    void finish(std::chrono::milliseconds limit);

private:
    void sendNext();

    const QString m_url;
    const HttpHeaders m_headers;
    std::mutex m_mutex;
    std::condition_variable m_allSent;
    std::deque<Value> m_waiting;
    bool m_isSending = false;
};
