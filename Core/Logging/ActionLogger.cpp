#include "Core/Logging/ActionLogger.h"

namespace {

const QString key = QStringLiteral("actions");

}

ActionLogger& ActionLogger::shared()
{
    static auto* logger = new ActionLogger;
    return *logger;
}

void ActionLogger::log(const QString& message)
{
    m_fileLogger.append(key, FileLogger::timeStamp() + ' ' + message + '\n');
}

void ActionLogger::logSuccess(
    const QString& title, const QString& detail, const QStringList& selectedItems)
{
    const auto selection = selectedItems.join(", ");
    log(title + " → " + detail + (selection.isEmpty() ? QString() : " [" + selection + ']'));
}

QString ActionLogger::logFilePath() const { return m_fileLogger.filePath(key); }
