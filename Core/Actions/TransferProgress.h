#pragma once

#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/RunningCopies.h"

#include <memory>
#include <QStringList>

/// Tells how much of the items is copied, once that takes longer than a moment.
class TransferProgress {
public:
    TransferProgress(const QString& title, const QString& message);

    /// For each piece of these items. False when the user has called the copy off.
    bool add(qint64 bytes, const QStringList& items);
    bool isCancelled() const { return m_panel.isCancelled(); }
    /// What a copy of the item takes at least.
    qint64 sizeOf(const QString& item) const;

private:
    /// Between two items, too.
    const RunningCopies::Entry m_running;
    ProgressPanel m_panel;
    const QString m_message;
    std::shared_ptr<void> m_logoutWarning;
    std::optional<qint64> m_total;
    qint64 m_done = 0;
};
