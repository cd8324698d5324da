#pragma once

#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QString>

class QWidget;

/// Lets the user pick one of the installed applications.
struct ApplicationPanel {
    using Completion = std::function<void(const std::optional<QString>& desktopFile)>;

    QString title;

    /// Answers the path of its desktop file, nothing when cancelled. Only the owner is blocked
    /// meanwhile; the answer is dropped when the owner goes. Main thread only.
    void choose(QWidget* owner, Completion completion) const;
};

/// Shows application panels. A test chooses in its place.
class ApplicationPanelPresenter : public Service<ApplicationPanelPresenter> {
public:
    /// Calls back on the main thread, exactly once unless the owner goes before.
    virtual void present(
        const ApplicationPanel& panel, QWidget* owner, ApplicationPanel::Completion completion)
        = 0;
    static ApplicationPanelPresenter& real();
};
