/*
 * Posts queued records in a chain: send() starts it when none is running, and each answer, good or
 * bad, calls sendNext() for the following record until the queue is empty.
 */
#include "Core/Analytics/EventSender.h"

#include "Platform/Base/Values/Json.h"

namespace {

constexpr size_t mostWaiting = 100;

}

EventSender::EventSender(QString url, HttpHeaders headers)
    : m_url(std::move(url))
    , m_headers(std::move(headers))
{
}

void EventSender::send(const Value& record)
{
    {
        std::scoped_lock lock(m_mutex);
        // At 100 the new record is dropped, not the oldest. The one under way has left the queue
        // and doesn't count.
        if (m_waiting.size() >= mostWaiting)
            return;
        m_waiting.push_back(record);
        if (std::exchange(m_isSending, true))
            return;
    }
    sendNext();
}

void EventSender::finish(std::chrono::milliseconds limit)
{
    std::unique_lock lock(m_mutex);
    m_allSent.wait_for(lock, limit, [this] { return !m_isSending; });
}

void EventSender::sendNext()
{
    HttpRequest request { .url = m_url, .method = "POST", .headers = m_headers };
    request.headers.set("Content-Type", "application/json");
    {
        std::scoped_lock lock(m_mutex);
        if (m_waiting.empty()) {
            // Cleared under the lock that found the queue empty. Otherwise a record added in
            // between would lie there until another send().
            m_isSending = false;
            m_allSent.notify_all();
            return;
        }
        request.body = Json::text(m_waiting.front()).toUtf8();
        m_waiting.pop_front();
    }
    // Senders live as long as the process.
    HttpClient::send(request, [this](const Outcome<HttpResponse>&) { sendNext(); });
}
