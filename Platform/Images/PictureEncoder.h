#pragma once

#include <QImage>

/// Pictures as the bytes of a file.
class PictureEncoder {
public:
    /// "png", "jpg", "jpeg", "gif", "tiff", "tif" or "bmp" in any case; any other name gives PNG.
    /// No bytes when the format can't hold the picture.
    static QByteArray encode(const QImage& picture, const QString& format);
};
