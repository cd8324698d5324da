#pragma once

#include <QList>
#include <QPointF>
#include <QRect>

class QScreen;

/// Where the screens lie, and how large a point of the user's scaled desktop is on each. From any
/// thread, without waiting for the main one.
class ScreenPlaces {
public:
    struct Screen {
        /// In the server's pixels.
        QRect pixels;
        double scale = 1;
    };
    /// The primary one first.
    static QList<Screen> all();
    static Screen of(const QScreen& screen);

    /// From the server's pixels to scaled ones, counted from the top left of the primary screen.
    static QPointF scaled(const QPointF& pixel);
    /// The way back.
    static QPointF pixel(const QPointF& scaled);
    /// The scale of the screen that holds this pixel, else of the primary one.
    static double scaleAt(const QPointF& pixel);
};
