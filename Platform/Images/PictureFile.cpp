#include "Platform/Images/PictureFile.h"

#include "Platform/Base/Files/ExtendedAttributesCopy.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/RegularFile.h"

#include <fcntl.h>
#include <QColorSpace>
#include <QImageReader>

namespace {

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
    return picture;
}

}

bool PictureFile::open(const QString& path, QFile& file)
{
    try {
        return file.open(
            openRegularFile(path).release(), QIODevice::ReadOnly, QFile::AutoCloseHandle);
    } catch (const FileError&) {
        return false;
    }
}

QImage PictureFile::load(const QString& path)
{
    QFile file;
    if (!open(path, file))
        return {};
    QImageReader reader(&file);
    prepare(reader);
    return read(reader);
}

QImage PictureFile::loadThumbnail(const QString& path, qint64 largestSide)
{
    QFile file;
    if (!open(path, file))
        return {};
    QImageReader reader(&file);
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
    QFile file;
    if (!open(path, file))
        return std::nullopt;
    QImageReader reader(&file);
    prepare(reader);
    auto size = reader.size();
    if (!size.isValid())
        // Some formats tell it only to those who read everything.
        size = read(reader).size();
    else if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        size.transpose();
    return size.isEmpty() ? std::nullopt : std::optional(size);
}

void PictureFile::replace(const QString& path, const QByteArray& encoded)
{
    FileReplacement replacement(path);
    replacement.write(encoded.constData(), encoded.size());
    if (const FileDescriptor old(::open(pathBytes(path).constData(), O_RDONLY | O_CLOEXEC)); old)
        copyExtendedAttributes(old.number(), replacement.descriptor());
    replacement.finish();
}
