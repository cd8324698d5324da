#include "Core/Data/IconImage.h"

#include "Platform/Images/PictureFile.h"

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

QImage readIconImage(QImageReader& reader, int size)
{
    reader.setDecideFormatFromContent(true);
    if (reader.format() == "icns" || reader.format() == "ico")
        return PictureFile::thumbnail(readLargest(reader), size);
    if (reader.format() != "pdf" && !reader.format().startsWith("svg"))
        return PictureFile::readThumbnail(reader, size);
    reader.setScaledSize(reader.size().scaled(size, size, Qt::KeepAspectRatio));
    return reader.read();
}
