#pragma once

#include <QColor>
#include <QImage>

/// Makes a new picture of one or two others. Lengths are pixels, places count from the lower left
/// corner. A null picture means that it can't be drawn: a length that isn't positive and finite, or
/// a result of more than 1 GiB.
class PictureDrawing {
public:
    /// Has it more than 256 shades of a colour? All functions here keep them.
    static bool hasFineShades(const QImage& picture);

    static QImage resized(const QImage& picture, double width, double height);
    /// Against the clock; the result holds all of the picture.
    static QImage rotated(const QImage& picture, double degrees);
    /// What lies outside the picture stays transparent.
    static QImage cropped(const QImage& picture, const QRectF& part);
    static QImage grayscale(const QImage& picture);
    /// Transparent places become white; they would come out black where nothing is transparent.
    static QImage onWhite(const QImage& picture);

    struct Label {
        QString text;
        double fontSize;
        QColor color;
        /// "topLeft", "topRight", "bottomLeft" or "center" in any case, else the lower right
        /// corner.
        QString position;
    };
    /// Null when nothing of the text lies in the picture.
    static QImage labelled(const QImage& picture, const Label& label);
    /// The overlay keeps its size, and is cut at the picture's edges.
    static QImage composed(
        const QImage& picture, const QImage& overlay, const QPointF& place, double opacity);
};
