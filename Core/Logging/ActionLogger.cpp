#include "Core/Logging/ActionLogger.h"

#include <new>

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
    const auto outcome = title + " → " + detail;
    try {
        const auto selection = selectedItems.join(", ");
        log(outcome + (selection.isEmpty() ? QString() : " [" + selection + ']'));
    } catch (const std::bad_alloc&) {
        // With a hundred thousand items it takes much memory, and the action has succeeded.
        log(outcome);
    }
}

QString ActionLogger::logFilePath() const { return m_fileLogger.filePath(key); }
