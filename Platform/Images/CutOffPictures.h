#pragma once

#include <QByteArray>

/// Whether the end of a picture in this format is missing, as after a broken download. Qt takes
/// what is there for all of it, and leaves the rest black or clear.
bool isCutOffBitmap(const QByteArray& head, qint64 fileSize);
bool isCutOffGif(const QByteArray& file);
