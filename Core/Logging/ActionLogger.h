#pragma once

#include "Core/Logging/FileLogger.h"

#include <QStringList>

/// Writes a line for the outcome of each action.
class ActionLogger {
public:
    static ActionLogger& shared();

    void log(const QString& message);
    /// What the item did, and to which selection.
    void logSuccess(
        const QString& title, const QString& detail, const QStringList& selectedItems = {});
    QString logFilePath() const;

private:
    FileLogger m_fileLogger { "Actions" };
};
