#pragma once

#include <optional>
#include <QIcon>

/// What an item in the panel shows: an icon, a title beside it, or only one of them.
struct PanelDrawing {
    /// The usual height of an item, and the width of one with an icon alone.
    static constexpr int usualSize = 22;

    QIcon icon;
    QString title = {};

    /// Where everything can be seen.
    int neededWidth() const;
    /// Does a place of this size show the whole title?
    bool showsTitle(const QSize& size) const;
    /// In the colour of the panel's texts, where the panel tells it. A mask and the title take it;
    /// else they are light with a dark edge.
    QImage image(const QSize& size, qreal pixelRatio, const std::optional<QColor>& color) const;

    /// Turns a picture of 18 × 18 points into a mask. Only its transparency counts.
    static QIcon mask(const QImage& picture);
};
