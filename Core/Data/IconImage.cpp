#include "Core/Data/IconImage.h"

#include "Platform/Images/PictureFile.h"

#include <QFile>
#include <QImageReader>

QImage readIconImage(QImageReader& reader, int size)
{
    reader.setDecideFormatFromContent(true);
    if (reader.format() != "pdf" && !reader.format().startsWith("svg"))
        return PictureFile::readThumbnail(reader, size);
    reader.setScaledSize(reader.size().scaled(size, size, Qt::KeepAspectRatio));
    return reader.read();
}

QImage readIconImage(const QString& path, int size)
{
    QFile file;
    if (!PictureFile::open(path, file))
        return {};
    QImageReader reader(&file);
    return readIconImage(reader, size);
}
