#include "Core/Logging/PluginLogger.h"

#include "Platform/Base/Log.h"

#include <algorithm>
#include <limits>
#include <QDir>

namespace {

QString levelText(PluginLogLevel level)
{
    switch (level) {
    case PluginLogLevel::Verbose: return "VERBOSE";
    case PluginLogLevel::Debug: return "DEBUG";
    case PluginLogLevel::Info: return "INFO";
    case PluginLogLevel::Warning: return "WARNING";
    case PluginLogLevel::Error: return "ERROR";
    }
    Q_UNREACHABLE();
}

}

PluginLogger& PluginLogger::shared()
{
    // Never destroyed: plugins may still write while the process exits.
    static auto* logger = new PluginLogger;
    return *logger;
}

PluginLogger::PluginLogger()
{
    Log::debug("[PluginLogger] Initialized with directory: ", m_fileLogger.logsDirectory());
}

void PluginLogger::write(const QString& pluginId, PluginLogLevel level, const QString& message)
{
    m_fileLogger.append(
        pluginId, FileLogger::timeStamp() + "  [" + levelText(level) + "] " + message + '\n');
}

void PluginLogger::problem(const QString& pluginId, const QString& message)
{
    write(pluginId, PluginLogLevel::Error, message);
}

void PluginLogger::log(const QString& pluginId, PluginLogLevel level, const QString& message)
{
    write(pluginId, level, message);
    if (level == PluginLogLevel::Warning)
        Log::warning("[", pluginId, "] ", message);
    else if (level == PluginLogLevel::Error)
        Log::error("[", pluginId, "] ", message);
    else
        Log::debug("[", pluginId, "] ", message);
}

void PluginLogger::verbose(const QString& pluginId, const QString& message)
{
    log(pluginId, PluginLogLevel::Verbose, message);
}

void PluginLogger::debug(const QString& pluginId, const QString& message)
{
    log(pluginId, PluginLogLevel::Debug, message);
}

void PluginLogger::info(const QString& pluginId, const QString& message)
{
    log(pluginId, PluginLogLevel::Info, message);
}

void PluginLogger::warning(const QString& pluginId, const QString& message)
{
    log(pluginId, PluginLogLevel::Warning, message);
}

void PluginLogger::error(const QString& pluginId, const QString& message)
{
    log(pluginId, PluginLogLevel::Error, message);
}

QString PluginLogger::logFilePath(const QString& pluginId) const
{
    return m_fileLogger.filePath(pluginId);
}

QString PluginLogger::readLog(const QString& pluginId, qint64 lines) const
{
    return m_fileLogger.read(
        pluginId, int(std::clamp<qint64>(lines, 0, std::numeric_limits<int>::max())));
}

void PluginLogger::clearLog(const QString& pluginId)
{
    m_fileLogger.clear(pluginId);
    Log::info("[PluginLogger] Cleared log for plugin: ", pluginId);
}

QMap<QString, QString> PluginLogger::allLogFiles() const
{
    QMap<QString, QString> files;
    const QDir folder(m_fileLogger.logsDirectory());
    for (const auto& name : folder.entryList({ "*.log" }, QDir::Files | QDir::Hidden))
        files[name.chopped(4)] = folder.filePath(name);
    return files;
}
