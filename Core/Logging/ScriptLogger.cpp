#include "Core/Logging/ScriptLogger.h"

#include "Platform/Base/Log.h"

ScriptLogger& ScriptLogger::shared()
{
    static auto* logger = new ScriptLogger;
    return *logger;
}

ScriptLogger::ScriptLogger()
{
    Log::debug("[ScriptLogger] Initialized with directory: ", m_fileLogger.logsDirectory());
}

void ScriptLogger::log(const QString& key, const std::optional<QString>& scriptType,
    const std::optional<QString>& workingDirectory, const QStringList& selectedFiles,
    const std::optional<QMap<QString, QString>>& environment, qint64 exitCode,
    const std::optional<QString>& output)
{
    auto block = FileLogger::timeStamp() + " [EXECUTE]";
    if (scriptType)
        block += " 类型: " + *scriptType;
    block += " 退出码: " + QString::number(exitCode) + '\n';
    if (workingDirectory)
        block += "工作目录: " + *workingDirectory + '\n';
    if (!selectedFiles.isEmpty())
        block += "选中文件: " + selectedFiles.join(", ") + '\n';
    if (environment && !environment->isEmpty()) {
        QStringList entries;
        for (auto entry = environment->begin(); entry != environment->end(); ++entry)
            entries.append(entry.key() + '=' + entry.value());
        block += "环境变量: " + entries.join(", ") + '\n';
    }
    if (output && !output->isEmpty())
        block += output->endsWith('\n') ? *output : *output + '\n';
    block += QString(32, QChar(u'═')) + '\n';
    m_fileLogger.append(key, block);
}

QString ScriptLogger::logFilePath(const QString& key) const { return m_fileLogger.filePath(key); }
