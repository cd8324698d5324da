#pragma once

#include <QImage>

class QImageReader;

/// The picture of an icon file, the largest one when it holds several. Documents and drawings have
/// no pixels of their own and are made for the size that is asked for. Null when it holds none.
QImage readIconImage(QImageReader& reader, int drawingSize);
