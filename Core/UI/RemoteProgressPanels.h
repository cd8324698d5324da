#pragma once

#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QString>

/// The windows behind ProgressPanel, each addressed by an id that its caller chose. From any
/// thread.
class RemoteProgressPanels : public Service<RemoteProgressPanels> {
public:
    using CancelHandler = std::function<void(bool isCancelled)>;

    /// With a moving bar. It opens by itself, so the window in use keeps the keys.
    virtual void showUnasked(const QString& progressId, const QString& title,
        const QString& message, ProgressPanel::Cancelling cancelling)
        = 0;
    virtual void update(
        const QString& progressId, double value, const std::optional<QString>& message)
        = 0;
    virtual void close(const QString& progressId) = 0;
    /// Called once on the main thread: with true after a cancel, with false after a close.
    virtual void setCancelHandler(const QString& progressId, CancelHandler handler) = 0;

    static RemoteProgressPanels& real();
};
