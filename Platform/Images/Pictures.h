#pragma once

#include "Platform/Images/ImageResource.h"

#include <QIcon>
#include <QImage>

/// The bundle's coloured pictures by name: the icons of menu items and the pictures of windows.
/// A name that the bundle doesn't hold gives a null image.
class Pictures {
public:
    /// `size` in logical pixels; the image is drawn for the given pixel ratio. On any thread.
    static QImage image(const QString& name, int size, qreal devicePixelRatio = 1);
    static QImage image(const ImageResource& resource, int size, qreal devicePixelRatio = 1);

    /// For widgets: sharp at every size and on every screen. On the main thread.
    static QIcon icon(const QString& name);
    static QIcon icon(const ImageResource& resource);
};
