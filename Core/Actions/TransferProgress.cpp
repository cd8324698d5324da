#include "Core/Actions/TransferProgress.h"

#include "Core/Actions/AllocatedSize.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/LogoutWarning.h"
#include "Platform/Desktop/Devices/SleepBlocker.h"

using namespace std::chrono_literals;

std::shared_ptr<void> stayAwake(const QString& reason)
{
    try {
        return SleepBlocker::shared().block(SleepBlocker::Target::Machine, reason);
    } catch (const AppError& error) {
        Log::info("[TransferProgress] The machine may go to sleep: ", error);
        return nullptr;
    }
}

TransferProgress::TransferProgress(
    const QString& title, const QString& message, ProgressPanel::OnCancel onCancel)
    : m_panel(title, message, 1s, std::move(onCancel))
    , m_message(message)
{
}

bool TransferProgress::add(qint64 bytes, const QStringList& items)
{
    // Only now, since a move within one disk copies nothing.
    if (!m_total) {
        m_logoutWarning = warnBeforeLogout(m_message);
        m_total = contentsSize(items, m_panel);
    }
    // Who leaves a long one to itself would find it where the machine went to sleep.
    if (!m_sleepBlock && std::chrono::steady_clock::now() - m_start >= beforeSleep)
        m_sleepBlock = stayAwake(m_message);
    m_done += bytes;
    if (*m_total > 0)
        m_panel.setPart(std::min(1.0, double(m_done) / double(*m_total)));
    return !m_panel.isCancelled();
}

qint64 TransferProgress::sizeOf(const QString& item) const
{
    return leastSizeOfCopy(item, m_panel);
}
