#include "Core/Data/IconImage.h"

#include <QImageReader>

namespace {

QImage readLargest(QImageReader& reader)
{
    QImage largest;
    for (int number = 0; number < reader.imageCount(); ++number) {
        reader.jumpToImage(number);
        if (const auto image = reader.read(); image.width() > largest.width())
            largest = image;
    }
    return largest;
}

}

QImage readIconImage(QImageReader& reader, int drawingSize)
{
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    if (reader.format() == "icns" || reader.format() == "ico")
        return readLargest(reader);
    if (reader.format() == "pdf" || reader.format().startsWith("svg"))
        reader.setScaledSize(reader.size().scaled(drawingSize, drawingSize, Qt::KeepAspectRatio));
    return reader.read();
}
