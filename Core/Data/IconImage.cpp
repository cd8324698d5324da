#include "Core/Data/IconImage.h"

#include "Platform/Base/Queues/Background.h"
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

QImage draw(QImageReader& reader, int size)
{
    // Compressed ones can't be looked through.
    if (reader.format() == "svgz" || (reader.format() == "svg" && namesFiles(*reader.device())))
        return {};
    reader.setScaledSize(reader.size().scaled(size, size, Qt::KeepAspectRatio));
    return reader.read();
}

}

QImage readIconImage(const std::shared_ptr<QIODevice>& file, int size)
{
    const auto reader = std::make_shared<QImageReader>(file.get());
    PictureFile::decideFormat(*reader);
    if (reader->format() != "pdf" && !reader->format().startsWith("svg"))
        return PictureFile::readThumbnail(*reader, size);
    // A few lines can ask for hours of drawing, and menus and windows wait for their icons.
    constexpr auto longestDrawing = std::chrono::seconds(1);
    return answerWithin(longestDrawing, [file, reader, size] { return draw(*reader, size); })
        .value_or(QImage());
}

QImage readIconImage(const QString& path, int size)
{
    const auto file = std::make_shared<QFile>();
    return PictureFile::open(path, *file) ? readIconImage(file, size) : QImage();
}
