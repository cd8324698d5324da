/*
 * Turns text into a matrix of QR modules, paints such a matrix as a square picture, and finds
 * codes in pictures. Writing takes two steps: modules() encodes the text without a border, and
 * draw() enlarges that image and adds the quiet zone. Reading makes the picture gray and searches
 * it twice, as it is and inverted, because one search expects dark modules on a light ground.
 */
#include "Platform/Images/QRCode.h"

#include "Platform/Images/PictureDrawing.h"

// Texts as UTF-8, as the library's next version has them.
#define ZX_USE_UTF8 1
#include <QPainter>
#include <ZXing/BarcodeFormat.h>
#include <ZXing/BitMatrix.h>
#include <ZXing/CharacterSet.h>
#include <ZXing/MultiFormatWriter.h>
#include <ZXing/ReadBarcode.h>

namespace {

/// Modules around a code that stay light.
constexpr int quietZone = 4;

QList<QRCode::Found> findDarkOnLight(const QImage& gray)
{
    // The view only points at the gray image's pixels, so the image must outlive the search. The
    // row length is passed because QImage may pad its rows.
    const ZXing::ImageView view(gray.constBits(), gray.width(), gray.height(),
        ZXing::ImageFormat::Lum, int(gray.bytesPerLine()));
    const auto hints = ZXing::DecodeHints()
                           .setFormats(ZXing::BarcodeFormat::QRCode)
                           .setTryHarder(true)
                           .setTryRotate(true);
    QList<QRCode::Found> codes;
    for (const auto& result : ZXing::ReadBarcodes(view, hints)) {
        if (!result.isValid())
            continue;
        QPolygon corners;
        for (const auto& corner : result.position())
            corners.append({ corner.x, corner.y });
        codes.append({ QString::fromStdString(result.text()), corners.boundingRect() });
    }
    return codes;
}

}

QImage QRCode::modules(const QString& text, Correction correction)
{
    // The library counts from 0 to 8.
    constexpr int levels[] { 1, 4, 6, 8 };
    const bool isPlain
        = std::ranges::all_of(text, [](QChar character) { return character.unicode() < 0x80; });
    try {
        // Old readers understand a code better that names no character set.
        const auto matrix
            = ZXing::MultiFormatWriter(ZXing::BarcodeFormat::QRCode)
                  .setEncoding(isPlain ? ZXing::CharacterSet::Unknown : ZXing::CharacterSet::UTF8)
                  .setEccLevel(levels[int(correction)])
                  .setMargin(0)
                  .encode(text.toStdString(), 0, 0);
        QImage modules(matrix.width(), matrix.height(), QImage::Format_RGB32);
        for (int y = 0; y < matrix.height(); ++y) {
            for (int x = 0; x < matrix.width(); ++x)
                modules.setPixel(x, y, matrix.get(x, y) ? 0xff000000 : 0xffffffff);
        }
        return modules;
    } catch (const std::exception&) {
        return {};
    }
}

int QRCode::smallestSide(const QImage& modules) { return modules.width() + 2 * quietZone; }

QImage QRCode::draw(const QImage& modules, qint64 size, const QColor& dark, const QColor& light)
{
    // 1 GiB.
    constexpr qint64 largestSide = 16 * 1024;
    // Compared in 64 bits, before the size becomes an int. From here on a module gets at least one
    // pixel.
    if (size < smallestSide(modules) || size > largestSide)
        return {};
    const int side = int(size);
    // Modules get whole pixels, and what is left over widens the border. For 21 modules the
    // smallest side is 29; a side of 100 gives 100 / 29 = 3 pixels, and the code starts at (100 -
    // 63) / 2 = 18.
    const int moduleSize = side / smallestSide(modules);
    QImage canvas(side, side, QImage::Format_ARGB32);
    canvas.fill(light);
    const int start = (side - moduleSize * modules.width()) / 2;
    QPainter painter(&canvas);
    // Replaces the light ground instead of blending with it, so a translucent dark colour keeps
    // its own alpha.
    painter.setCompositionMode(QPainter::CompositionMode_Source);
    for (int y = 0; y < modules.height(); ++y) {
        for (int x = 0; x < modules.width(); ++x) {
            if (modules.pixel(x, y) == 0xff000000)
                painter.fillRect(
                    start + x * moduleSize, start + y * moduleSize, moduleSize, moduleSize, dark);
        }
    }
    painter.end();
    return canvas;
}

QList<QRCode::Found> QRCode::find(const QImage& picture)
{
    auto gray = PictureDrawing::onWhite(picture).convertToFormat(QImage::Format_Grayscale8);
    auto codes = findDarkOnLight(gray);
    gray.invertPixels();
    return codes + findDarkOnLight(gray);
}
