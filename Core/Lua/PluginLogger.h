#pragma once

#include <QString>

/// Writes each plugin's own log file. Warnings and errors also reach the application's log.
class PluginLogger {
public:
    static PluginLogger& shared();

    void verbose(const QString& pluginId, const QString& message);
    void debug(const QString& pluginId, const QString& message);
    void info(const QString& pluginId, const QString& message);
    void warning(const QString& pluginId, const QString& message);
    void error(const QString& pluginId, const QString& message);

    QString logFilePath(const QString& pluginId) const;
    /// The end of the log.
    QString readLog(const QString& pluginId, qint64 lines = 100) const;
    void clearLog(const QString& pluginId);
};
