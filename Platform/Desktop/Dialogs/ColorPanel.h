#pragma once

#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QColor>
#include <QString>

class QWidget;

/// Lets the user pick a colour.
struct ColorPanel {
    using Completion = std::function<void(const QColor& color)>;

    QString title = {};
    /// The one to change; it stays when the user cancels. Without it the panel begins with the
    /// colour that was picked last, and there is no cancel: closing it picks what it shows.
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
