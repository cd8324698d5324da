#pragma once

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Disposable.h"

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
    /// Another thread may be writing while the recorder ends.
    struct Messages {
        std::mutex mutex;
        std::vector<Log::Message> list;
    };

    const int m_previousLevels;
    const std::shared_ptr<Messages> m_messages = std::make_shared<Messages>();
    Disposable m_sink;
};
