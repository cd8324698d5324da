/*
 * Collects log messages through a sink and sets the log's levels for as long as the recorder
 * lives.
 */
#include "Tests/Support/LogRecorder.h"

LogRecorder::LogRecorder(int levels)
    : m_previousLevels(Log::levels())
{
    Log::setLevels(levels);
    // Holds the list itself and not the recorder, so a message that arrives during the destructor
    // still has a place to go.
    m_sink = Log::addSink([messages = m_messages](const Log::Message& message) {
        std::scoped_lock lock(messages->mutex);
        messages->list.push_back(message);
    });
}

LogRecorder::~LogRecorder()
{
    m_sink.dispose();
    Log::setLevels(m_previousLevels);
}

QStringList LogRecorder::texts(int levels) const
{
    std::scoped_lock lock(m_messages->mutex);
    QStringList texts;
    for (const auto& message : m_messages->list) {
        // Levels are bits, so several can be asked for at once.
        if (message.level & levels)
            texts.append(message.text);
    }
    return texts;
}

bool LogRecorder::contains(const QString& part) const { return texts().filter(part).size() > 0; }
