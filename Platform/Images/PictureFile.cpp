#include "Platform/Images/PictureFile.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Localized.h"
#include "Platform/Images/CutOffPictures.h"
#include "Platform/Images/JpegFile.h"
#include "Platform/Images/LinkedPictures.h"
#include "Platform/Images/PictureDrawing.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <QColorSpace>
#include <QDataStream>
#include <QImageReader>
#include <QMimeDatabase>
#include <QPainter>
#include <QtPlugin>
#include <span>

Q_IMPORT_PLUGIN(HeifPictures)

namespace {

constexpr int mostMegabytes = 1024;

void prepare(QImageReader& reader)
{
    PictureFile::allowLargePictures();
    PictureFile::decideFormat(reader);
    reader.setAutoTransform(true);
    PictureFile::chooseLargestIcon(reader);
}

/// False also for a camera's raw photo: its small preview would pass for all of it.
bool openPicture(const QString& path, QFile& file)
{
    return !PictureFile::isRawPhoto(path) && PictureFile::open(path, file);
}

QImage inUsualFormat(const QImage& picture)
{
    return picture.convertToFormat(
        picture.hasAlphaChannel() ? QImage::Format_ARGB32 : QImage::Format_RGB32);
}

QSize fitting(const QSize& size, qint64 largestSide)
{
    const int side = int(std::min<qint64>(largestSide, std::max(size.width(), size.height())));
    return size.scaled(side, side, Qt::KeepAspectRatio).expandedTo({ 1, 1 });
}

/// Puts the right colours in place of those that Qt has read, where the photo has inks.
void drawInks(const JpegFile& photo, QImageIOHandler::Transformations way, QImage& picture)
{
    const bool isTurned = way & QImageIOHandler::TransformationRotate90;
    auto inks = photo.inksOnPaper(isTurned ? picture.size().transposed() : picture.size());
    if (inks.isNull())
        return;
    inks = inks.mirrored(
        way & QImageIOHandler::TransformationMirror, way & QImageIOHandler::TransformationFlip);
    if (isTurned)
        inks = inks.transformed(QTransform().rotate(90));
    QPainter(&picture).drawImage(0, 0, inks);
}

QByteArray beginningOf(QIODevice& file, qint64 size)
{
    const auto position = file.pos();
    file.seek(0);
    auto bytes = file.read(size);
    file.seek(position);
    return bytes;
}

QByteArray allOf(QIODevice& file) { return beginningOf(file, file.size()); }

bool isCutOff(const QByteArray& format, QIODevice& file)
{
    constexpr qint64 bitmapHead = 54;
    return (format == "bmp" && isCutOffBitmap(beginningOf(file, bitmapHead), file.size()))
        || (format == "gif" && isCutOffGif(allOf(file)));
}

bool isDrawing(const QImageReader& reader)
{
    return reader.format().startsWith("svg") || reader.format() == "pdf";
}

/// Qt reads the first one only.
int frameCountOfPng(QIODevice& file)
{
    constexpr int signatureSize = 8;
    constexpr int checksumSize = 4;
    QDataStream parts(&file);
    file.seek(signatureSize);
    while (true) {
        quint32 size = 0;
        parts >> size;
        const auto kind = file.read(4);
        if (kind == "acTL") {
            quint32 frames = 0;
            parts >> frames;
            return int(frames);
        }
        if (parts.status() != QDataStream::Ok || kind.isEmpty() || kind == "IDAT")
            return 1;
        file.seek(file.pos() + size + checksumSize);
    }
}

/// Of several colours.
bool hasFineShades(QImage::Format format)
{
    constexpr int usualDepth = 32;
    return QImage::toPixelFormat(format).bitsPerPixel() > usualDepth;
}

/// Does the TIFF keep each colour by itself?
bool areColorsApart(QIODevice& file)
{
    constexpr quint16 layoutOfColors = 284;
    constexpr quint16 versionOfLargeFiles = 43;
    file.seek(0);
    QDataStream parts(&file);
    parts.setByteOrder(file.read(2) == "II" ? QDataStream::LittleEndian : QDataStream::BigEndian);
    quint16 version = 0;
    parts >> version;
    const bool isLarge = version == versionOfLargeFiles;
    const auto number = [&] {
        quint32 usual = 0;
        quint64 large = 0;
        isLarge ? parts >> large : parts >> usual;
        return qint64(isLarge ? large : usual);
    };
    if (isLarge)
        parts.skipRawData(4);
    file.seek(number());
    parts.skipRawData(isLarge ? 8 : 2);
    // The entries are sorted.
    for (quint16 entry = 0; entry < layoutOfColors && parts.status() == QDataStream::Ok;) {
        quint16 kind = 0;
        parts >> entry >> kind;
        number();
        const auto next = file.pos() + (isLarge ? 8 : 4);
        quint16 value = 0;
        parts >> value;
        if (entry == layoutOfColors)
            return value == 2;
        file.seek(next);
    }
    return false;
}

/// Qt then reads one colour, and takes for the others what lies in the memory.
bool isMisread(QImageReader& reader)
{
    return reader.format() == "tiff" && hasFineShades(reader.imageFormat())
        && areColorsApart(*reader.device());
}

bool isOpaque(const QImage& picture)
{
    if (!picture.hasAlphaChannel())
        return true;
    const auto opacity = picture.convertToFormat(QImage::Format_Alpha8);
    for (int y = 0; y < opacity.height(); ++y) {
        const std::span line(opacity.constScanLine(y), opacity.width());
        if (std::ranges::any_of(line, [](uchar alpha) { return alpha < 255; }))
            return false;
    }
    return true;
}

QImage withAllShades(const QImage& picture)
{
    // With so many shades, Qt gives glaring colours to what is half transparent.
    if (!PictureDrawing::hasFineShades(picture) || !isOpaque(picture))
        return inUsualFormat(picture);
    return picture.format() == QImage::Format_Grayscale16
        ? picture
        : picture.convertToFormat(QImage::Format_RGBX64);
}

/// Qt would leave few of the shades.
void toUsualGrey(QImage& picture)
{
    constexpr double usualGamma = 2.2;
    const auto colors = picture.colorSpace();
    const auto exponent = colors.gamma() / usualGamma;
    // Only linear ones and the like look different. Of some profiles Qt doesn't know it.
    constexpr double visible = 0.1;
    if (exponent == 0 || std::abs(exponent - 1) < visible)
        return;
    for (int y = 0; y < picture.height(); ++y) {
        auto* line = reinterpret_cast<quint16*>(picture.scanLine(y));
        for (auto& shade : std::span(line, picture.width()))
            shade = quint16(std::lround(std::pow(shade / 65535.0, exponent) * 65535));
    }
}

/// Many programs describe the usual colours in words of their own.
bool areUsual(const QColorSpace& colors)
{
    constexpr int invisible = 3;
    const auto toUsual = colors.transformationToColorSpace(QColorSpace::SRgb);
    return std::ranges::all_of(
        std::array { qRgb(192, 96, 96), qRgb(96, 192, 96), qRgb(96, 96, 192) }, [&](QRgb color) {
            const auto usual = toUsual.map(color);
            return std::abs(qRed(usual) - qRed(color)) <= invisible
                && std::abs(qGreen(usual) - qGreen(color)) <= invisible
                && std::abs(qBlue(usual) - qBlue(color)) <= invisible;
        });
}

QImage read(QImageReader& reader, PictureFile::Shades shades = PictureFile::Shades::Usual)
{
    std::optional<JpegFile> photo;
    if (reader.format() == "jpeg")
        photo.emplace(allOf(*reader.device()));
    if ((photo && photo->isCutOff()) || isCutOff(reader.format(), *reader.device())
        || isMisread(reader))
        return {};
    auto picture = shades == PictureFile::Shades::All ? withAllShades(reader.read())
                                                      : inUsualFormat(reader.read());
    // Some readers also take what a failing disk has given for all of it.
    const auto* file = qobject_cast<const QFileDevice*>(reader.device());
    if (picture.isNull() || (file && file->error() != QFileDevice::NoError))
        return {};
    if (photo)
        drawInks(*photo, reader.transformation(), picture);
    // What is drawn anew carries no profile, so the colours themselves have to be the usual ones.
    const auto colors = picture.colorSpace();
    const bool isGrey = picture.format() == QImage::Format_Grayscale16;
    if (isGrey)
        toUsualGrey(picture);
    if (isGrey || !colors.isValid())
        // Of a picture in the colours of printers the profile remains, and would be written again.
        picture.setColorSpace({});
    else if (areUsual(colors))
        // Of 65,536 shades Qt would leave 4,080, and make the dark ones darker.
        picture.setColorSpace(QColorSpace::SRgb);
    else
        picture.convertToColorSpace(QColorSpace::SRgb);
    return picture;
}

}

void PictureFile::allowLargePictures()
{
    static const bool isRaised = [] {
        QImageReader::setAllocationLimit(mostMegabytes);
        return true;
    }();
    Q_UNUSED(isRaised);
}

void PictureFile::decideFormat(QImageReader& reader)
{
    // Most Targa pictures begin like a mouse pointer without any sizes.
    const bool isTarga = reader.device()->peek(6) == QByteArray("\0\0\2\0\0\0", 6);
    reader.setDecideFormatFromContent(!isTarga);
    if (isTarga)
        reader.setFormat("tga");
}

void PictureFile::chooseLargestIcon(QImageReader& reader)
{
    if (reader.format() != "ico" && reader.format() != "icns")
        return;
    int best = 0;
    std::pair bestRank(0, 0);
    for (int number = 0; number < reader.imageCount(); ++number) {
        reader.jumpToImage(number);
        const auto image = reader.read();
        // Old icons have each size several times, first with 16 colours.
        const std::pair rank(image.width(), image.text("_q_icoOrigDepth").toInt());
        if (rank > bestRank) {
            best = number;
            bestRank = rank;
        }
    }
    reader.jumpToImage(best);
}

bool PictureFile::open(const QString& path, QFile& file)
{
    try {
        const bool isOpen = file.open(
            openRegularFile(path).release(), QIODevice::ReadOnly, QFile::AutoCloseHandle);
        return isOpen
            && (!QImageReader::imageFormat(&file).startsWith("svg")
                || !LinkedPictures::areTraps(file));
    } catch (const FileError&) {
        return false;
    }
}

QImage PictureFile::load(const QString& path, Shades shades)
{
    QFile file;
    if (!openPicture(path, file))
        return {};
    QImageReader reader(&file);
    prepare(reader);
    return read(reader, shades);
}

QString PictureFile::whyUnread(const QString& path)
{
    if (isRawPhoto(path))
        return localized("相机的原始照片无法读取。请先用照片软件导出它。");
    QFile file;
    const bool isOpen = openPicture(path, file);
    QImageReader reader(&file);
    const auto size = isOpen ? reader.size() : QSize();
    // Of a photo that breaks off in its head Qt names any number as the format.
    const auto format = size.isValid() ? reader.imageFormat() : QImage::Format_Invalid;
    // Qt counts no pixel as smaller.
    constexpr int smallestPixel = 32;
    const qint64 pixel = std::max<int>(QImage::toPixelFormat(format).bitsPerPixel(), smallestPixel);
    return pixel / 8 * size.width() * size.height() > qint64(mostMegabytes) << 20
        ? localized("图片太大，无法读取。")
        : localized("这个文件不是可以读取的图片，或者已损坏。");
}

QImage PictureFile::loadDrawing(const QString& path, const QSize& size)
{
    QFile file;
    if (size.isEmpty() || !openPicture(path, file))
        return {};
    QImageReader reader(&file);
    prepare(reader);
    if (!::isDrawing(reader))
        return {};
    reader.setScaledSize(size);
    return read(reader);
}

QImage PictureFile::loadThumbnail(const QString& path, qint64 largestSide)
{
    QFile file;
    if (!openPicture(path, file))
        return {};
    QImageReader reader(&file);
    return readThumbnail(reader, largestSide);
}

QImage PictureFile::readThumbnail(QImageReader& reader, qint64 largestSide)
{
    prepare(reader);
    // Made smaller with no colours but its own, a picture of two colours is noise.
    const auto format = reader.imageFormat();
    const bool hasPalette = format == QImage::Format_Mono || format == QImage::Format_MonoLSB
        || format == QImage::Format_Indexed8;
    // The file's own size, before it is turned upright.
    if (const auto size = reader.size(); size.isValid() && !hasPalette && !hasFineShades(format))
        reader.setScaledSize(fitting(size, largestSide));
    return thumbnail(read(reader), largestSide);
}

QImage PictureFile::thumbnail(const QImage& picture, qint64 largestSide)
{
    const auto size = fitting(picture.size(), largestSide);
    return picture.isNull() || size == picture.size()
        ? inUsualFormat(picture)
        : inUsualFormat(picture).scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

std::optional<QSize> PictureFile::size(const QString& path)
{
    QFile file;
    if (!openPicture(path, file))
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

int PictureFile::pageCount(const QString& path)
{
    QFile file;
    if (!openPicture(path, file))
        return 0;
    QImageReader reader(&file);
    prepare(reader);
    return reader.format() == "png" ? frameCountOfPng(file) : reader.imageCount();
}

bool PictureFile::isRawPhoto(const QString& path)
{
    return QMimeDatabase()
        .mimeTypeForFile(path, QMimeDatabase::MatchExtension)
        .inherits("image/x-dcraw");
}

bool PictureFile::isDrawing(const QString& path)
{
    QFile file;
    if (!openPicture(path, file))
        return false;
    QImageReader reader(&file);
    prepare(reader);
    return ::isDrawing(reader);
}

void PictureFile::replace(const QString& path, const QByteArray& encoded)
{
    Files::replaceContents(path, encoded);
}
