#pragma once

#include <memory>
#include <QImage>

class QIODevice;

/// The picture of an icon file, the largest one when it holds several. No side has more pixels than
/// `size`; documents and drawings, which have none of their own, are made for it. Null when the
/// file holds no picture, or one that takes too long to draw.
QImage readIconImage(const std::shared_ptr<QIODevice>& file, int size);
/// The same of a file. Null also for what is no regular file: a named pipe would never end.
QImage readIconImage(const QString& path, int size);
