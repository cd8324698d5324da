#pragma once

#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QColor>
#include <QString>

class QWidget;

/// Lets the user pick a colour. There is no cancel: closing the panel picks what it shows.
struct ColorPanel {
    using Completion = std::function<void(const QColor& color)>;

    QString title = {};
    /// Shown first; without it the colour that was picked last.
    std::optional<QColor> color = {};
    bool showsAlpha = false;

    /// Shows it and answers the colour. On the main thread other tasks go on meanwhile; another
    /// thread waits without blocking any window.
    QColor pick() const;
    /// The same without waiting. Only the owner is blocked meanwhile; the answer is dropped when
    /// the owner goes. Main thread only.
    void pick(QWidget* owner, Completion completion) const;
};

/// Shows colour panels. A test picks in its place.
class ColorPanelPresenter : public Service<ColorPanelPresenter> {
public:
    /// Calls back on the main thread, exactly once unless the owner goes before.
    virtual void present(const ColorPanel& panel, QWidget* owner, ColorPanel::Completion completion)
        = 0;
    static ColorPanelPresenter& real();
};
