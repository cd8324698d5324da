#pragma once

#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/RunningCopies.h"

#include <chrono>
#include <memory>
#include <optional>
#include <QStringList>

/// As long as the answer lives, the machine doesn't go to sleep while nobody uses it, where the
/// desktop lets us have a say.
std::shared_ptr<void> stayAwake(const QString& reason);

/// Tells how much of the items is copied, once that takes longer than a moment.
class TransferProgress {
public:
    /// No machine goes to sleep earlier.
    static inline std::chrono::seconds beforeSleep = std::chrono::minutes(1);

    TransferProgress(
        const QString& title, const QString& message, ProgressPanel::OnCancel onCancel = {});

    /// For each piece of these items. False when the user has called the copy off.
    bool add(qint64 bytes, const QStringList& items);
    bool isCancelled() const { return m_panel.isCancelled(); }
    /// Does the machine stay awake for it?
    bool isLong() const { return m_sleepBlock.has_value(); }
    /// What a copy of the item takes at least.
    qint64 sizeOf(const QString& item) const;

private:
    /// Between two items, too.
    const RunningCopies::Entry m_running;
    ProgressPanel m_panel;
    const QString m_message;
    std::shared_ptr<void> m_logoutWarning;
    const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
    /// Without anything in it when the desktop refuses.
    std::optional<std::shared_ptr<void>> m_sleepBlock;
    std::optional<qint64> m_total;
    qint64 m_done = 0;
};
