#include "Platform/Images/PictureFile.h"

#include "Platform/Base/Files/ExtendedAttributesCopy.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/PathBytes.h"

#include <fcntl.h>
#include <QColorSpace>
#include <QFileInfo>
#include <QImageReader>

namespace {

/// A pipe would make its reader wait for ever.
bool isFile(const QString& path) { return QFileInfo(path).isFile(); }

void prepare(QImageReader& reader)
{
    // Qt's own limit refuses the photos of large cameras.
    constexpr int mostMegabytes = 1024;
    static const bool isRaised = [] {
        QImageReader::setAllocationLimit(mostMegabytes);
        return true;
    }();
    Q_UNUSED(isRaised);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
}

QImage read(QImageReader& reader)
{
    auto picture = reader.read();
    if (picture.isNull())
        return {};
    picture = picture.convertToFormat(
        picture.hasAlphaChannel() ? QImage::Format_ARGB32 : QImage::Format_RGB32);
    // What is drawn anew carries no profile, so the colours themselves have to be the usual ones.
    if (picture.colorSpace().isValid())
        picture.convertToColorSpace(QColorSpace::SRgb);
    // A name such as "photo@2x.png" would halve every length in a drawing.
    picture.setDevicePixelRatio(1);
    return picture;
}

}

QImage PictureFile::load(const QString& path)
{
    if (!isFile(path))
        return {};
    QImageReader reader(path);
    prepare(reader);
    return read(reader);
}

QImage PictureFile::loadThumbnail(const QString& path, qint64 largestSide)
{
    QImageReader reader(path);
    prepare(reader);
    const auto fitting = [&](const QSize& size) {
        const int side = int(std::min<qint64>(largestSide, std::max(size.width(), size.height())));
        return size.scaled(side, side, Qt::KeepAspectRatio).expandedTo({ 1, 1 });
    };
    // The file's own size, before it is turned upright.
    if (const auto size = reader.size(); size.isValid())
        reader.setScaledSize(fitting(size));
    const auto picture = read(reader);
    if (picture.isNull())
        return {};
    const auto size = fitting(picture.size());
    return size == picture.size()
        ? picture
        : picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

std::optional<QSize> PictureFile::size(const QString& path)
{
    if (!isFile(path))
        return std::nullopt;
    QImageReader reader(path);
    prepare(reader);
    auto size = reader.size();
    if (!size.isValid())
        // Few formats tell it beforehand no more than by reading everything.
        size = read(reader).size();
    else if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        size.transpose();
    return size.isEmpty() ? std::nullopt : std::optional(size);
}

void PictureFile::replace(const QString& path, const QByteArray& encoded)
{
    FileReplacement replacement(path);
    replacement.write(encoded.constData(), encoded.size());
    if (const FileDescriptor old(open(pathBytes(path).constData(), O_RDONLY | O_CLOEXEC)); old)
        copyExtendedAttributes(old.number(), replacement.descriptor());
    replacement.finish();
}
