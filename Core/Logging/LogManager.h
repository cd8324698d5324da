#pragma once

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Disposable.h"

#include <memory>
#include <mutex>
#include <optional>

class RollingLogFile;

/// Connects the process's messages to its log file in the container.
class LogManager {
public:
    static LogManager& shared();

    /// Messages from before reach no file. Another call begins anew, for another container.
    void setup();
    std::optional<QString> currentLogFilePath() const;

    static QString formatLogMessage(const Log::Message& message);

private:
    mutable std::mutex m_mutex;
    std::shared_ptr<RollingLogFile> m_file;
    Disposable m_sink;
};
