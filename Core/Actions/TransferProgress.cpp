#include "Core/Actions/TransferProgress.h"

#include "Core/Actions/AllocatedSize.h"
#include "Platform/Base/Session/LogoutWarning.h"

using namespace std::chrono_literals;

TransferProgress::TransferProgress(const QString& title, const QString& message)
    : m_panel(title, message, 1s)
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
    m_done += bytes;
    if (*m_total > 0)
        m_panel.setPart(std::min(1.0, double(m_done) / double(*m_total)));
    return !m_panel.isCancelled();
}

qint64 TransferProgress::sizeOf(const QString& item) const
{
    return leastSizeOfCopy(item, m_panel);
}
