/*
 * Runs progress panels for callers on any thread, with the tables of panels, cancel handlers and
 * running plugin work touched only on the main thread. show() and showUnasked() return once the
 * panel is registered and shown, while updates, closing and handlers are posted. A handler is
 * taken out of its table before it is called, so it hears of one outcome only: true from
 * userDidCancel() or false from close().
 */
#include "Core/UI/RemoteProgress.h"

#include "Core/UI/ProgressDialogController.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/LogoutWarning.h"

RemoteProgressPanels& RemoteProgressPanels::real() { return RemoteProgress::shared(); }

RemoteProgress& RemoteProgress::shared()
{
    // Never destroyed: plugins may still wait for an answer while the process exits.
    static auto* progress = new RemoteProgress;
    return *progress;
}

void RemoteProgress::show(const QString& progressId, const QString& title, const QString& message,
    bool indeterminate, bool cancellable)
{
    Log::info("[MainAppService] showRemoteProgress: id=", progressId, ", title=", title);
    // The handle is kept in m_pluginsWork while the work counts as running. A cancel, close() or
    // leaveToUser() drops it.
    const auto warning = warnBeforeLogout(title);
    MainQueue::sync([&] {
        const auto progress = std::make_shared<ProgressDialogController>(
            title, message, indeterminate, cancellable);
        m_panels.insert(progressId, progress);
        m_pluginsWork.insert(progressId, warning);
        progress->show([this, progressId] { userDidCancel(progressId); });
    });
}

void RemoteProgress::showUnasked(const QString& progressId, const QString& title,
    const QString& message, ProgressPanel::Cancelling cancelling)
{
    using Cancelling = ProgressPanel::Cancelling;
    // Adds nothing to m_pluginsWork, so panels opened this way don't count in isPluginAtWork().
    MainQueue::sync([&] {
        const auto progress = std::make_shared<ProgressDialogController>(
            title, message, true, cancelling != Cancelling::Impossible);
        if (cancelling == Cancelling::AskedFor)
            progress->askWhenClosed(title);
        m_panels.insert(progressId, progress);
        progress->showWithoutKeys([this, progressId] { userDidCancel(progressId); });
    });
}

void RemoteProgress::bringBack()
{
    for (const auto& progress : std::as_const(m_panels))
        progress->bringBack();
}

// The panel stays in m_panels, so that isCancelled() and a handler set later still learn of the
// cancel. It is removed by close() or leaveToUser().
void RemoteProgress::userDidCancel(const QString& progressId)
{
    Log::info("[MainAppService] Remote progress cancelled by user: ", progressId);
    m_pluginsWork.remove(progressId);
    if (const auto handler = m_cancelHandlers.take(progressId))
        handler(true);
}

void RemoteProgress::update(
    const QString& progressId, double value, const std::optional<QString>& message)
{
    MainQueue::post([this, progressId, value, message] {
        if (const auto progress = m_panels.value(progressId))
            progress->update(value, message);
    });
}

void RemoteProgress::setMessage(const QString& progressId, const QString& message)
{
    MainQueue::post([this, progressId, message] {
        if (const auto progress = m_panels.value(progressId))
            progress->setMessage(message);
    });
}

void RemoteProgress::close(const QString& progressId)
{
    MainQueue::post([this, progressId] {
        m_pluginsWork.remove(progressId);
        const auto handler = m_cancelHandlers.take(progressId);
        // Taken out of the table but held here until its close() has returned. The handler is told
        // afterwards, and after a cancel there is none left to tell.
        if (const auto progress = m_panels.take(progressId))
            progress->close();
        if (handler)
            handler(false);
    });
}

bool RemoteProgress::isCancelled(const QString& progressId)
{
    return MainQueue::sync([&] {
        const auto progress = m_panels.value(progressId);
        // A missing panel counts as cancelled, so a loop that polls this stops once its panel has
        // been closed.
        return !progress || progress->isCancelled();
    });
}

void RemoteProgress::setCancelHandler(const QString& progressId, CancelHandler handler)
{
    MainQueue::post([this, progressId, handler = std::move(handler)] {
        const auto progress = m_panels.value(progressId);
        // A handler that comes too late is answered at once: with true when the panel is there but
        // cancelled, with false when there is no panel. Otherwise it replaces any earlier one for
        // this id.
        if (progress && !progress->isCancelled())
            m_cancelHandlers.insert(progressId, handler);
        else
            handler(progress != nullptr);
    });
}

bool RemoteProgress::waitForCancel(const QString& progressId)
{
    // The wait also ends when the cancel or close came first, since setCancelHandler() then calls
    // the handler immediately.
    const Answer<bool> answer;
    setCancelHandler(progressId, [answer](bool isCancelled) { answer.give(isCancelled); });
    return answer.wait();
}

void RemoteProgress::leaveToUser(const QString& progressId)
{
    MainQueue::post([this, progressId] {
        m_pluginsWork.remove(progressId);
        const auto progress = m_panels.value(progressId);
        if (!progress)
            return;
        // The user has already cancelled, so no further cancel would come to remove the panel; it
        // goes now.
        if (progress->isCancelled()) {
            m_panels.remove(progressId);
            return;
        }
        progress->leaveToUser();
        // Takes the place of the program's own handler. When the user closes the panel,
        // userDidCancel() calls this and the entry is released.
        m_cancelHandlers.insert(
            progressId, [this, progressId](bool) { m_panels.remove(progressId); });
    });
}
