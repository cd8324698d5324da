#pragma once

#include <QList>
#include <QStringList>

/// Processes that a desktop keeps running, such as the one that draws its icons. Whoever ends them
/// brings them back.
class SessionProcesses {
public:
    explicit SessionProcesses(const QList<qint64>& processes);

    /// When they have ended. Waits a moment for sessions that do it by themselves.
    void bringBack() const;

private:
    QList<qint64> m_before;
    QList<QStringList> m_commands;
};
