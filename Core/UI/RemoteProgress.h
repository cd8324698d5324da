#pragma once

#include "Core/UI/RemoteProgressPanels.h"

#include <memory>
#include <QHash>

class ProgressDialogController;

/// The progress panels that code on other threads shows, each under an id that its caller chose.
/// From any thread.
class RemoteProgress : public RemoteProgressPanels {
public:
    static RemoteProgress& shared();

    void show(const QString& progressId, const QString& title, const QString& message,
        bool indeterminate, bool cancellable);
    void showUnasked(const QString& progressId, const QString& title, const QString& message,
        ProgressPanel::Cancelling cancelling) override;
    void update(
        const QString& progressId, double value, const std::optional<QString>& message) override;
    void setMessage(const QString& progressId, const QString& message);
    void close(const QString& progressId) override;
    /// True also when no panel has this id.
    bool isCancelled(const QString& progressId);
    void setCancelHandler(const QString& progressId, CancelHandler handler) override;
    /// Instead of a handler: returns when the panel has ended, true after a cancel. Never on the
    /// main thread.
    bool waitForCancel(const QString& progressId);
    /// For a panel whose program has gone: the user closes it, and nobody needs to be told.
    void leaveToUser(const QString& progressId);
    /// Shows those again that the user has put away. On the main thread.
    void bringBack();
    /// Does a plugin show work that nobody has cancelled? On the main thread.
    bool isPluginAtWork() const { return !m_pluginsWork.isEmpty(); }

private:
    RemoteProgress() = default;

    void userDidCancel(const QString& progressId);

    // Used on the main thread only.
    QHash<QString, std::shared_ptr<ProgressDialogController>> m_panels;
    QHash<QString, CancelHandler> m_cancelHandlers;
    /// With the warnings for those who log out.
    QHash<QString, std::shared_ptr<void>> m_pluginsWork;
};
