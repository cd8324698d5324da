/*
 * Keeps each open panel as an id with its cancel handler. A panel starts without a handler, may
 * get one later and goes when it is closed, while its title stays recorded.
 */
#include "Tests/Support/ScriptedProgressPanels.h"

#include "Platform/Base/Queues/MainQueue.h"

void ScriptedProgressPanels::showUnasked(
    const QString& progressId, const QString& title, const QString&, ProgressPanel::Cancelling)
{
    std::scoped_lock lock(m_mutex);
    // Showing an id again drops its handler, but adds its title once more.
    m_panels.insert(progressId, {});
    m_titles.append(title);
}

void ScriptedProgressPanels::close(const QString& progressId)
{
    std::scoped_lock lock(m_mutex);
    m_panels.remove(progressId);
}

void ScriptedProgressPanels::setCancelHandler(const QString& progressId, CancelHandler handler)
{
    std::scoped_lock lock(m_mutex);
    // A handler for a panel that isn't open is dropped.
    if (const auto panel = m_panels.find(progressId); panel != m_panels.end())
        *panel = std::move(handler);
}

void ScriptedProgressPanels::cancel()
{
    QList<CancelHandler> handlers;
    {
        std::scoped_lock lock(m_mutex);
        // Taking the handler out makes sure that it is called once, even if Cancel is pressed
        // again. The panel itself stays open until it is closed.
        for (auto& handler : m_panels)
            handlers.append(std::exchange(handler, {}));
    }
    // Called after the lock has ended, because a handler may close its panel, which locks again.
    for (const auto& handler : handlers) {
        if (handler)
            handler(true);
    }
}

QStringList ScriptedProgressPanels::titles() const
{
    std::scoped_lock lock(m_mutex);
    return m_titles;
}

int ScriptedProgressPanels::openPanels() const
{
    std::scoped_lock lock(m_mutex);
    return static_cast<int>(m_panels.size());
}
