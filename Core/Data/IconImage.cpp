#include "Core/Data/IconImage.h"

#include "Platform/Images/PictureFile.h"

#include <QBuffer>
#include <QFile>
#include <QImageReader>
#include <QXmlStreamReader>

namespace {

/// Does the address hold the picture itself? One that is a drawing, too, could name files again.
bool isEmbeddedPhoto(QStringView address)
{
    const auto start = QStringLiteral("base64,");
    if (!address.startsWith(u"data:") || !address.contains(start))
        return false;
    auto bytes = QByteArray::fromBase64(
        address.sliced(address.lastIndexOf(start) + start.size()).toLatin1());
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    const auto format = QImageReader::imageFormat(&buffer);
    return !format.isEmpty() && !format.startsWith("svg");
}

/// Qt opens whatever a drawing names as a picture: a pipe, whose end never comes, or the drawing
/// itself, until the program crashes.
bool namesFiles(QIODevice& drawing)
{
    const auto start = drawing.pos();
    QXmlStreamReader reader(drawing.readAll());
    drawing.seek(start);
    // Else it would stop at prefixes that Qt passes over.
    reader.setNamespaceProcessing(false);
    while (!reader.atEnd()) {
        if (reader.readNext() != QXmlStreamReader::StartElement
            || !reader.name().endsWith(u"image"))
            continue;
        const auto address = reader.attributes().value("xlink:href").trimmed();
        if (!address.isEmpty() && !isEmbeddedPhoto(address))
            return true;
    }
    return false;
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
