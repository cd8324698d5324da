#pragma once

#include "Core/UI/ProgressPanel.h"

#include <chrono>
#include <memory>

/// Tells that files are being deleted, once that takes longer than a moment.
class RemovalProgress {
public:
    explicit RemovalProgress(const QString& title);
    ~RemovalProgress();
    RemovalProgress(const RemovalProgress&) = delete;
    RemovalProgress& operator=(const RemovalProgress&) = delete;

    /// Before each file. False when the user has called the work off.
    bool goesOn();

    /// Are any being deleted? That ends with this program.
    static bool exists();

private:
    const QString m_title;
    ProgressPanel m_panel;
    const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
    std::shared_ptr<void> m_logoutWarning;
};
