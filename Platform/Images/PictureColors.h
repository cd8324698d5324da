#pragma once

#include <QImage>

/// The colours that come closest to all of an opaque picture's, at most as many as the limit.
QList<QRgb> closestColors(const QImage& picture, size_t limit);
