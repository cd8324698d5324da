#pragma once

#include "Platform/Base/Disposable.h"
#include "Platform/Base/Log.h"

#include <mutex>

/// Keeps what is logged during its life, messages of all levels included.
class LogRecorder {
public:
    explicit LogRecorder(int levels = 31);
    ~LogRecorder();

    /// The texts of these levels, in order.
    QStringList texts(int levels = 31) const;
    bool contains(const QString& part) const;

private:
    const int m_previousLevels;
    mutable std::mutex m_mutex;
    std::vector<Log::Message> m_messages;
    Disposable m_sink;
};
