#pragma once

#include <QList>
#include <QMap>
#include <QStringList>

/// Processes that a desktop keeps running, such as the one that draws its icons. Whoever ends them
/// brings them back.
class SessionProcesses {
public:
    explicit SessionProcesses(const QList<qint64>& processes);

    /// When they have ended. Waits a moment for sessions that do it by themselves.
    void bringBack() const;

private:
    struct Start {
        QStringList command;
        /// Through it they find the session, which remembers them for the next login. This program
        /// may have been started by the bus, which doesn't know it.
        QMap<QString, QString> environment;
    };

    QList<qint64> m_before;
    QList<Start> m_starts;
};
