#pragma once

#include "Core/Logging/FileLogger.h"

#include <QMap>

enum class PluginLogLevel { Verbose, Debug, Info, Warning, Error };

/// Writes each plugin's own log file. Warnings and errors also reach the application's log. From
/// any thread.
class PluginLogger {
public:
    static PluginLogger& shared();

    PluginLogger();

    void log(const QString& pluginId, PluginLogLevel level, const QString& message);
    /// Why the plugin or a part of it doesn't run, for its author. The application's log tells it
    /// in its own words.
    void problem(const QString& pluginId, const QString& message);
    void verbose(const QString& pluginId, const QString& message);
    void debug(const QString& pluginId, const QString& message);
    void info(const QString& pluginId, const QString& message);
    void warning(const QString& pluginId, const QString& message);
    void error(const QString& pluginId, const QString& message);

    /// The file need not exist.
    QString logFilePath(const QString& pluginId) const;
    /// The last lines, where the end of the file counts as one; below 1 all of them.
    QString readLog(const QString& pluginId, qint64 lines = 100) const;
    void clearLog(const QString& pluginId);
    /// Paths by the name of the plugin in the file's name.
    QMap<QString, QString> allLogFiles() const;

private:
    void write(const QString& pluginId, PluginLogLevel level, const QString& message);

    FileLogger m_fileLogger { "Plugins" };
};
