/*
 * Keeps a table of open panel ids with their cancel handlers, under a mutex, and opens no window.
 * Since no user can cancel here, handlers only ever get false: when their panel closes, or right
 * away when it isn't open.
 */
#include "Core/UI/RemoteProgressPanels.h"

#include "Platform/Base/MainQueue.h"

#include <mutex>
#include <QHash>

namespace {

/// Shows nothing. A panel counts as open from show to close and as cancelled afterwards.
class InvisiblePanels : public RemoteProgressPanels {
public:
    bool showRemoteProgress(
        const QString& progressId, const QString&, const QString&, bool, bool) override
    {
        std::scoped_lock lock(m_mutex);
        // An empty handler marks the panel as open. Showing the same id again drops a handler set
        // before.
        m_panels.insert(progressId, {});
        return true;
    }

    void updateRemoteProgress(const QString&, double, const std::optional<QString>&) override { }
    void updateRemoteProgressMessage(const QString&, const QString&) override { }

    void closeRemoteProgress(const QString& progressId) override
    {
        std::scoped_lock lock(m_mutex);
        // Removes the id even without a handler. The call is posted so that it runs without
        // m_mutex, which a handler that uses these panels again would need.
        if (const auto handler = m_panels.take(progressId))
            MainQueue::post([handler] { handler(false); });
    }

    bool isRemoteProgressCancelled(const QString& progressId) override
    {
        std::scoped_lock lock(m_mutex);
        return !m_panels.contains(progressId);
    }

    void setRemoteProgressCancelHandler(const QString& progressId, CancelHandler handler) override
    {
        std::scoped_lock lock(m_mutex);
        if (m_panels.contains(progressId))
            m_panels.insert(progressId, std::move(handler));
        else
            MainQueue::post([handler] { handler(false); });
    }

private:
    std::mutex m_mutex;
    QHash<QString, CancelHandler> m_panels;
};

}

RemoteProgressPanels& RemoteProgressPanels::real()
{
    static auto* panels = new InvisiblePanels;
    return *panels;
}
