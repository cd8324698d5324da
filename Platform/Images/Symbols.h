#pragma once

#include <QColor>
#include <QImage>

/// The bundle's line drawings by name, such as "folder.badge.plus", in one colour.
class Symbols {
public:
    enum class Weight { Light, Regular, Bold };

    static bool exists(const QString& name);

    /// `size` in logical pixels; the image is drawn for the given pixel ratio. A name that isn't
    /// drawn gives a null image. On any thread.
    static QImage image(const QString& name, int size, const QColor& color,
        Weight weight = Weight::Regular, qreal devicePixelRatio = 1);
};
