#pragma once

#include <QColor>
#include <QImage>
#include <QList>

/// Writes and reads QR codes.
class QRCode {
public:
    /// Lets 7, 15, 25 or 30 % of a code be damaged.
    enum class Correction { Low, Medium, Quartile, High };

    /// One pixel for each module, dark ones black; null when the text is too long.
    static QImage modules(const QString& text, Correction correction);
    /// With one pixel for each module. Nobody could read a smaller picture.
    static int smallestSide(const QImage& modules);
    /// The modules as a square with this side, with the empty border that readers need. Null when
    /// there is no such picture.
    static QImage draw(const QImage& modules, qint64 size, const QColor& dark, const QColor& light);

    struct Found {
        QString text;
        QRect bounds;
    };
    static QList<Found> find(const QImage& picture);
};
