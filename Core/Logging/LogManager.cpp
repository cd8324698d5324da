#include "Core/Logging/LogManager.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/Preferences.h"
#include "Platform/Base/Files/RollingLogFile.h"

#include <QCoreApplication>
#include <QFileInfo>

namespace {

QString levelName(int level)
{
    switch (level) {
    case Log::Error: return "ERROR";
    case Log::Warning: return "WARN";
    case Log::Info: return "INFO";
    case Log::Debug: return "DEBUG";
    case Log::Verbose: return "VERBOSE";
    }
    return "OTHER";
}

}

LogManager& LogManager::shared()
{
    // Never destroyed: threads log until the process is gone.
    static auto* manager = new LogManager;
    return *manager;
}

void LogManager::setup()
{
    {
        const auto program = QFileInfo(QCoreApplication::applicationFilePath()).fileName();
        std::scoped_lock lock(m_mutex);
        m_sink.dispose();
        m_file = std::make_shared<RollingLogFile>(AppPaths::logsDirectory(), program);
        m_sink = Log::addSink([this](const Log::Message& message) {
            const auto line = formatLogMessage(message);
            std::scoped_lock lock(m_mutex);
            m_file->write(line, message.time);
        });
    }
    // Only now: the first look at the preferences opens the database, and a failure there must
    // reach the file.
    Log::setLevels(mask(Preferences::logLevel.value()));
}

std::optional<QString> LogManager::currentLogFilePath() const
{
    std::scoped_lock lock(m_mutex);
    if (!m_file || m_file->path().isEmpty())
        return std::nullopt;
    return m_file->path();
}

QString LogManager::formatLogMessage(const Log::Message& message)
{
    return message.time.toString("yyyy/MM/dd HH:mm:ss.zzz") + " [" + levelName(message.level) + "] "
        + message.text;
}
