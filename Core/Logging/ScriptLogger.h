#pragma once

#include "Core/Logging/FileLogger.h"

#include <optional>
#include <QMap>
#include <QStringList>

/// Writes a block for each run of a script, one file per script.
class ScriptLogger {
public:
    static ScriptLogger& shared();
    ScriptLogger();

    void log(const QString& key, const std::optional<QString>& scriptType,
        const std::optional<QString>& workingDirectory, const QStringList& selectedFiles,
        const std::optional<QMap<QString, QString>>& environment, qint64 exitCode,
        const std::optional<QString>& output);
    QString logFilePath(const QString& key) const;

private:
    FileLogger m_fileLogger { "Scripts" };
};
