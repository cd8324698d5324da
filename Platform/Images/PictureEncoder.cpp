/*
 * Turns a picture into the bytes of a file in the wanted format. Qt's image writer makes most
 * formats, while a GIF is put together here with giflib. For that, withFewColors first turns the
 * picture into an indexed one, where cutOut may add a clear colour, and writeTo then sends it
 * piece by piece through appendToBytes into a byte array. For Qt's writer the picture is first
 * fitted to the format: laid on white for JPEG and BMP, stored with fewer bits for TIFF where
 * nothing is lost. A failed write gives empty bytes on both ways.
 */
#include "Platform/Images/PictureEncoder.h"

#include "Platform/Images/PictureColors.h"
#include "Platform/Images/PictureDrawing.h"

#include <algorithm>
#include <gif_lib.h>
#include <memory>
#include <QBuffer>
#include <QColorSpace>
#include <QImageWriter>
#include <QMap>

namespace {

// giflib calls this for each piece that it writes, with the array given to EGifOpen as UserData.
// Returning another number than count would tell it that writing has failed.
int appendToBytes(GifFileType* file, const GifByteType* data, int count)
{
    static_cast<QByteArray*>(file->UserData)->append(reinterpret_cast<const char*>(data), count);
    return count;
}

// Five colours need 3 bits, and so a map of 8 entries; the three left over stay black. The map is
// null when there is no memory for it, which writeTo treats as a failure.
std::unique_ptr<ColorMapObject, void (*)(ColorMapObject*)> colorMap(const QImage& indexed)
{
    // GIF counts colours in powers of two.
    const int count = 1 << GifBitSize(int(indexed.colorCount()));
    std::unique_ptr<ColorMapObject, void (*)(ColorMapObject*)> map(
        GifMakeMapObject(count, nullptr), GifFreeMapObject);
    for (int index = 0; map && index < indexed.colorCount(); ++index) {
        const auto color = indexed.color(index);
        map->Colors[index]
            = { GifByteType(qRed(color)), GifByteType(qGreen(color)), GifByteType(qBlue(color)) };
    }
    return map;
}

// A GIF can mark one entry as transparent, so the first with an alpha of 0 is taken.
int transparentColor(const QImage& indexed)
{
    const auto colors = indexed.colorTable();
    for (int index = 0; index < colors.size(); ++index) {
        if (qAlpha(colors[index]) == 0)
            return index;
    }
    return NO_TRANSPARENT_COLOR;
}

bool writeTo(GifFileType* file, const QImage& indexed)
{
    const auto colors = colorMap(indexed);
    GraphicsControlBlock control { DISPOSAL_UNSPECIFIED, false, 0, transparentColor(indexed) };
    GifByteType extension[4];
    EGifGCBToExtension(&control, extension);
    const int width = indexed.width();
    // The extension holds for the image that follows it, so it has to stand between the
    // descriptions of the screen and of the image. The chain ends at the first failure.
    bool isWritten = colors
        && EGifPutScreenDesc(file, width, indexed.height(), colors->BitsPerPixel, 0, colors.get())
            == GIF_OK
        && EGifPutExtension(file, GRAPHICS_EXT_FUNC_CODE, sizeof extension, extension) == GIF_OK
        && EGifPutImageDesc(file, 0, 0, width, indexed.height(), false, nullptr) == GIF_OK;
    QByteArray line;
    // Qt pads lines to a multiple of 4 bytes: at a width of 5 a line takes 8, so just the first
    // width bytes are pixels.
    for (int y = 0; isWritten && y < indexed.height(); ++y) {
        // The library writes into the line that it gets.
        line = QByteArray(reinterpret_cast<const char*>(indexed.constScanLine(y)), width);
        isWritten
            = EGifPutLine(file, reinterpret_cast<GifPixelType*>(line.data()), width) == GIF_OK;
    }
    return isWritten;
}

/// Where almost nothing of the picture is seen, it becomes clear.
void cutOut(QImage& indexed, const QImage& picture)
{
    constexpr uchar halfSeen = 128;
    // The clear colour goes behind the last one. withFewColors asks for 255 colours at most, which
    // leaves room for it; with 256 the cast would give 0, and the table would shrink to one entry.
    const auto clear = uchar(indexed.colorCount());
    indexed.setColorCount(clear + 1);
    indexed.setColor(clear, qRgba(0, 0, 0, 0));
    const auto alpha = picture.convertToFormat(QImage::Format_Alpha8);
    for (int y = 0; y < picture.height(); ++y) {
        auto* line = indexed.scanLine(y);
        // With an alpha of 127 a pixel gets the clear index, with 128 it keeps its colour.
        std::transform(alpha.constScanLine(y), alpha.constScanLine(y) + picture.width(), line, line,
            [&](uchar seen, uchar color) { return seen < halfSeen ? clear : color; });
    }
}

QImage withFewColors(const QImage& picture)
{
    const auto plain = picture.convertToFormat(QImage::Format_Indexed8);
    // If the way to 256 colours and back changes nothing, the exact colours are kept.
    if (plain.convertToFormat(picture.format()) == picture)
        return plain;
    // Its fixed set of colours would speckle white and all other even areas.
    constexpr size_t mostColors = 255;
    // The alpha is dropped before the colours are matched; cutOut reads it from the picture again.
    auto indexed
        = picture.convertToFormat(QImage::Format_RGB32)
              .convertToFormat(QImage::Format_Indexed8, closestColors(picture, mostColors));
    if (picture.hasAlphaChannel())
        cutOut(indexed, picture);
    return indexed;
}

QByteArray gif(const QImage& picture)
{
    constexpr int largestSide = 65535;
    // A GIF stores its sides in 16 bits.
    if (picture.isNull() || std::max(picture.width(), picture.height()) > largestSide)
        return {};
    QByteArray bytes;
    auto* file = EGifOpen(&bytes, appendToBytes, nullptr);
    if (!file)
        return {};
    // The graphics extension belongs to GIF89a. The version goes out ahead of the screen's
    // description, so it must be set before writeTo.
    EGifSetGifVersion(file, true);
    const bool isWritten = writeTo(file, withFewColors(picture));
    // Closing writes the end mark and frees the file, so it must happen even when writing has
    // failed.
    const bool isClosed = EGifCloseFile(file, nullptr) == GIF_OK;
    return isWritten && isClosed ? bytes : QByteArray();
}

// Takes one byte for each pixel, so the picture must have 8 bits a pixel. Of one with 32 bits it
// would test only the first quarter of each line.
template <class Test> bool isTrueOfAllBytes(const QImage& picture, Test test)
{
    for (int y = 0; y < picture.height(); ++y) {
        const auto* line = picture.constScanLine(y);
        if (!std::all_of(line, line + picture.width(), test))
            return false;
    }
    return true;
}

/// For the formats that hold no more than 256 shades of a colour.
QImage withUsualShades(const QImage& picture)
{
    return PictureDrawing::hasFineShades(picture) ? picture.convertToFormat(
               picture.hasAlphaChannel() ? QImage::Format_ARGB32 : QImage::Format_RGB32)
                                                  : picture;
}

/// With only the bits that its colours need: a scanned page is many times smaller then.
QImage withFewestBits(const QImage& picture)
{
    if (PictureDrawing::hasFineShades(picture))
        return picture;
    const auto isSeen = [](uchar alpha) { return alpha == 255; };
    const bool isOpaque = !picture.hasAlphaChannel()
        || isTrueOfAllBytes(picture.convertToFormat(QImage::Format_Alpha8), isSeen);
    if (!isOpaque || !picture.allGray())
        return picture;
    const auto gray = picture.convertToFormat(QImage::Format_Grayscale8);
    const auto isBlackOrWhite = [](uchar value) { return value == 0 || value == 255; };
    // A page of 0 and 255 alone gets one bit a pixel; a single 254 keeps it at eight. The
    // threshold changes nothing here, as no value lies between.
    return isTrueOfAllBytes(gray, isBlackOrWhite)
        ? gray.convertToFormat(QImage::Format_Mono, Qt::ThresholdDither)
        : gray;
}

}

QByteArray PictureEncoder::encode(const QImage& picture, const QString& format)
{
    static const QMap<QString, QByteArray> writers { { "jpg", "jpeg" }, { "jpeg", "jpeg" },
        { "gif", "gif" }, { "tiff", "tiff" }, { "tif", "tiff" }, { "bmp", "bmp" } };
    const auto writer = writers.value(format.toLower(), "png");
    // Qt reads GIF but has no writer for it.
    if (writer == "gif")
        return gif(withUsualShades(picture));

    QByteArray bytes;
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::WriteOnly);
    QImageWriter file(&buffer, writer);
    const bool isOpaque = writer == "jpeg" || writer == "bmp";
    auto written = isOpaque ? PictureDrawing::onWhite(withUsualShades(picture)) : picture;
    if (writer == "tiff") {
        file.setCompression(1);
        written = withFewestBits(picture);
    }
    // A profile tells of red, green and blue, and programs complain about one in a file without.
    if (written.format() == QImage::Format_Grayscale8
        || written.format() == QImage::Format_Grayscale16
        || written.format() == QImage::Format_Mono)
        written.setColorSpace({});
    // After a failure the buffer may hold the beginning of a file, which must not pass for a whole
    // one.
    return file.write(written) ? bytes : QByteArray();
}
