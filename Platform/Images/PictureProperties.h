#pragma once

#include "Platform/Base/Values/Value.h"

#include <QSize>

/// What a picture's file says of it, without reading its pixels.
class PictureProperties {
public:
    /// Size, resolution, colours and orientation as stored, and the camera's details in the tables
    /// "exif", "tiff" and "gps". Each only when the file has it; nothing when it is no picture.
    static std::optional<Value> read(const QString& path);
    /// The size alone. An empty one when nobody can tell.
    static QSize size(const QString& path);
};
