#include "Core/UI/MainAppService.h"

#include "Core/UI/ProgressDialogController.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"

RemoteProgressPanels& RemoteProgressPanels::real() { return MainAppService::shared(); }

bool MainAppService::showRemoteProgress(const QString& progressId, const QString& title,
    const QString& message, bool indeterminate, bool cancellable)
{
    Log::info("[MainAppService] showRemoteProgress: id=", progressId, ", title=", title);
    MainQueue::sync([&] {
        const auto progress = std::make_shared<ProgressDialogController>(
            title, message, indeterminate, cancellable);
        m_remoteProgresses.insert(progressId, progress);
        progress->show([this, progressId] { remoteProgressCancelled(progressId); });
    });
    return true;
}

void MainAppService::showUnasked(
    const QString& progressId, const QString& title, const QString& message)
{
    MainQueue::sync([&] {
        const auto progress
            = std::make_shared<ProgressDialogController>(title, message, true, true);
        m_remoteProgresses.insert(progressId, progress);
        progress->showWithoutKeys([this, progressId] { remoteProgressCancelled(progressId); });
    });
}

void MainAppService::remoteProgressCancelled(const QString& progressId)
{
    Log::info("[MainAppService] Remote progress cancelled by user: ", progressId);
    if (const auto handler = m_progressCancelWaiters.take(progressId))
        handler(true);
}

void MainAppService::updateRemoteProgress(
    const QString& progressId, double value, const std::optional<QString>& message)
{
    MainQueue::post([this, progressId, value, message] {
        if (const auto progress = m_remoteProgresses.value(progressId))
            progress->update(value, message);
    });
}

void MainAppService::updateRemoteProgressMessage(const QString& progressId, const QString& message)
{
    MainQueue::post([this, progressId, message] {
        if (const auto progress = m_remoteProgresses.value(progressId))
            progress->setMessage(message);
    });
}

void MainAppService::closeRemoteProgress(const QString& progressId)
{
    MainQueue::post([this, progressId] {
        const auto handler = m_progressCancelWaiters.take(progressId);
        if (const auto progress = m_remoteProgresses.take(progressId))
            progress->close();
        if (handler)
            handler(false);
    });
}

bool MainAppService::isRemoteProgressCancelled(const QString& progressId)
{
    return MainQueue::sync([&] {
        const auto progress = m_remoteProgresses.value(progressId);
        return !progress || progress->isCancelled();
    });
}

void MainAppService::setRemoteProgressCancelHandler(
    const QString& progressId, CancelHandler handler)
{
    MainQueue::post([this, progressId, handler = std::move(handler)] {
        const auto progress = m_remoteProgresses.value(progressId);
        if (progress && !progress->isCancelled())
            m_progressCancelWaiters.insert(progressId, handler);
        else
            handler(progress != nullptr);
    });
}

bool MainAppService::waitForRemoteProgressCancel(const QString& progressId)
{
    const Answer<bool> answer;
    setRemoteProgressCancelHandler(
        progressId, [answer](bool isCancelled) { answer.give(isCancelled); });
    return answer.wait();
}

void MainAppService::leaveRemoteProgressToUser(const QString& progressId)
{
    MainQueue::post([this, progressId] {
        const auto progress = m_remoteProgresses.value(progressId);
        if (!progress)
            return;
        if (progress->isCancelled()) {
            m_remoteProgresses.remove(progressId);
            return;
        }
        progress->letUserClose();
        m_progressCancelWaiters.insert(
            progressId, [this, progressId](bool) { m_remoteProgresses.remove(progressId); });
    });
}
