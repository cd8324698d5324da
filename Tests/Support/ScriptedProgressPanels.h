/*
 * Records which progress panels are shown and open, and lets a test cancel them. Updates of the
 * progress are ignored.
 */
#pragma once

#include "Core/UI/RemoteProgressPanels.h"
#include "Tests/Support/Substitute.h"

#include <mutex>
#include <QHash>

/// Records progress panels; the test presses Cancel.
class ScriptedProgressPanels : public RemoteProgressPanels {
public:
    void showUnasked(const QString& progressId, const QString& title, const QString& message,
        ProgressPanel::Cancelling cancelling) override;
    void update(const QString&, double, const std::optional<QString>&) override { }
    void close(const QString& progressId) override;
    void setCancelHandler(const QString& progressId, CancelHandler handler) override;

    /// Presses the button of every open panel.
    void cancel();

    // In the order in which they were shown, including those of closed panels.
    QStringList titles() const;
    int openPanels() const;

private:
    mutable std::mutex m_mutex;
    // An empty handler means that none was set yet, or that cancel() has used it.
    QHash<QString, CancelHandler> m_panels;
    QStringList m_titles;
    Substitute<RemoteProgressPanels> m_substitute { *this };
};
