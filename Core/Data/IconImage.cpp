#include "Core/Data/IconImage.h"

#include "Platform/Images/LinkedPictures.h"
#include "Platform/Images/PictureFile.h"

#include <QFile>
#include <QImageReader>

namespace {

/// It could be anything, and an icon needs none.
bool namesFiles(QIODevice& drawing)
{
    const auto start = drawing.pos();
    const auto text = drawing.readAll();
    drawing.seek(start);
    return !LinkedPictures::in(text).isEmpty();
}

}

QImage readIconImage(QImageReader& reader, int size)
{
    reader.setDecideFormatFromContent(true);
    if (reader.format() != "pdf" && !reader.format().startsWith("svg"))
        return PictureFile::readThumbnail(reader, size);
    // Compressed ones can't be looked through.
    if (reader.format() == "svgz" || (reader.format() == "svg" && namesFiles(*reader.device())))
        return {};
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
