#include "Platform/Images/PictureDrawing.h"

#include <cmath>
#include <QFontMetricsF>
#include <QGuiApplication>
#include <QPainter>
#include <span>
#include <vector>

namespace {

/// Empty when no picture can have it.
QSize pixelSize(double width, double height)
{
    constexpr double mostPixels = 256 * 1024 * 1024;
    // Angles leave tiny fractions: a full turn gives 200.00000000000003.
    constexpr double negligible = 0.001;
    const auto pixels = [](double length) { return std::max(1.0, std::ceil(length - negligible)); };
    // Written so that it fails for what isn't a number.
    if (!(width > 0 && height > 0 && pixels(width) * pixels(height) <= mostPixels))
        return {};
    return QSize(int(pixels(width)), int(pixels(height)));
}

/// In which it can be drawn beside transparent places.
QImage::Format formatFor(const QImage& picture)
{
    return PictureDrawing::hasFineShades(picture) ? QImage::Format_RGBA64_Premultiplied
                                                  : QImage::Format_ARGB32_Premultiplied;
}

QImage transparent(const QSize& size, const QImage& source)
{
    QImage canvas(size, formatFor(source));
    canvas.setDotsPerMeterX(source.dotsPerMeterX());
    canvas.setDotsPerMeterY(source.dotsPerMeterY());
    canvas.fill(Qt::transparent);
    return canvas;
}

/// The same picture in a form that can be drawn on.
QImage drawable(const QImage& picture)
{
    if (picture.hasAlphaChannel())
        return picture.convertToFormat(formatFor(picture));
    // Colours may come onto it.
    return picture.format() == QImage::Format_Grayscale16
        ? picture.convertToFormat(QImage::Format_RGBX64)
        : picture;
}

/// As bright as Qt makes it, which leaves few of the shades.
QImage fineGrey(const QImage& picture)
{
    constexpr double most = 65535;
    std::vector<double> lights(size_t(most) + 1);
    for (size_t shade = 0; shade < lights.size(); ++shade) {
        const auto part = double(shade) / most;
        lights[shade] = part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    }
    const auto shadeOf = [](double light) {
        return quint16(std::lround(most
            * (light <= 0.0031308 ? light * 12.92 : 1.055 * std::pow(light, 1 / 2.4) - 0.055)));
    };
    const auto colors = picture.convertToFormat(QImage::Format_RGBX64);
    auto grey = picture.convertToFormat(QImage::Format_Grayscale16);
    for (int y = 0; y < grey.height(); ++y) {
        const auto* color = reinterpret_cast<const QRgba64*>(colors.constScanLine(y));
        for (auto& shade : std::span(reinterpret_cast<quint16*>(grey.scanLine(y)), grey.width())) {
            shade = shadeOf(0.2225 * lights[color->red()] + 0.7169 * lights[color->green()]
                + 0.0606 * lights[color->blue()]);
            ++color;
        }
    }
    return grey;
}

/// Where the text's lower left corner lies, from the lower left corner of the picture.
QPointF textPlace(const QString& position, const QSizeF& picture, const QSizeF& text)
{
    constexpr double margin = 10;
    const auto right = picture.width() - text.width() - margin;
    const auto top = picture.height() - text.height() - margin;
    const auto name = position.toLower();
    if (name == "topleft")
        return { margin, top };
    if (name == "topright")
        return { right, top };
    if (name == "bottomleft")
        return { margin, margin };
    if (name == "center")
        return { (picture.width() - text.width()) / 2, (picture.height() - text.height()) / 2 };
    return { right, margin };
}

}

bool PictureDrawing::hasFineShades(const QImage& picture)
{
    constexpr int usualDepth = 32;
    return picture.format() == QImage::Format_Grayscale16 || picture.depth() > usualDepth;
}

QImage PictureDrawing::resized(const QImage& picture, double width, double height)
{
    const auto size = pixelSize(width, height);
    return size.isEmpty() ? QImage()
                          : picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

QImage PictureDrawing::rotated(const QImage& picture, double degrees)
{
    if (!std::isfinite(degrees))
        return {};
    // Clockwise, as the painter turns.
    const auto angle = -std::remainder(degrees, 360);
    // No pixel between two others, so that nothing gets blurred.
    if (std::fmod(angle, 90) == 0) {
        auto turned = picture.transformed(QTransform().rotate(angle));
        // A fax has twice as many dots across as down.
        if (std::fmod(angle, 180) != 0) {
            turned.setDotsPerMeterX(picture.dotsPerMeterY());
            turned.setDotsPerMeterY(picture.dotsPerMeterX());
        }
        return turned;
    }

    const double radians = angle * M_PI / 180;
    const double cosine = std::abs(std::cos(radians));
    const double sine = std::abs(std::sin(radians));
    const auto size = pixelSize(picture.width() * cosine + picture.height() * sine,
        picture.width() * sine + picture.height() * cosine);
    if (size.isEmpty())
        return {};
    auto canvas = transparent(size, picture);
    QPainter painter(&canvas);
    painter.setRenderHints(QPainter::SmoothPixmapTransform | QPainter::Antialiasing);
    painter.translate(size.width() / 2.0, size.height() / 2.0);
    painter.rotate(angle);
    painter.drawImage(QPointF(-picture.width() / 2.0, -picture.height() / 2.0), picture);
    return canvas;
}

QImage PictureDrawing::cropped(const QImage& picture, const QRectF& part)
{
    const auto size = pixelSize(part.width(), part.height());
    // Beyond it nothing of the picture is left, and whole numbers end.
    constexpr double farthest = 1 << 29;
    if (size.isEmpty() || !std::isfinite(part.x()) || !std::isfinite(part.y()))
        return {};
    // The size is rounded up: half of an odd height then ends at the edge, not beyond it.
    const auto pixel
        = [=](double place) { return int(std::floor(std::clamp(place, -farthest, farthest))); };
    const QRect pixels(
        QPoint(pixel(part.x()), picture.height() - pixel(part.y()) - size.height()), size);
    return picture.rect().contains(pixels)
        ? picture.copy(pixels)
        : picture
              .convertToFormat(
                  hasFineShades(picture) ? QImage::Format_RGBA64 : QImage::Format_ARGB32)
              .copy(pixels);
}

QImage PictureDrawing::grayscale(const QImage& picture)
{
    if (picture.format() == QImage::Format_Grayscale16)
        return picture;
    auto gray = hasFineShades(picture) ? fineGrey(picture)
                                       : picture.convertToFormat(QImage::Format_Grayscale8);
    if (picture.hasAlphaChannel())
        gray.setAlphaChannel(picture.convertToFormat(QImage::Format_Alpha8));
    return gray;
}

QImage PictureDrawing::onWhite(const QImage& picture)
{
    if (!picture.hasAlphaChannel())
        return picture;
    QImage opaque(picture.size(), QImage::Format_RGB32);
    opaque.fill(Qt::white);
    QPainter(&opaque).drawImage(QRect(QPoint(), picture.size()), picture);
    return opaque;
}

QImage PictureDrawing::labelled(const QImage& picture, const Label& label)
{
    // Larger letters than the fonts' own drawing can bear.
    constexpr double largestFont = 10000;
    auto font = QGuiApplication::font();
    // Points would grow with the resolution that the file declares.
    font.setPixelSize(int(std::clamp(std::round(label.fontSize), 1.0, largestFont)));
    const QFontMetricsF metrics(font);
    const QSizeF text(metrics.horizontalAdvance(label.text), metrics.height());
    const auto place = textPlace(label.position, picture.size(), text);

    const auto withText = [&](QImage canvas) {
        QPainter painter(&canvas);
        painter.setRenderHint(QPainter::TextAntialiasing);
        painter.setFont(font);
        painter.setPen(label.color);
        painter.drawText(
            QPointF(place.x(), picture.height() - place.y() - metrics.descent()), label.text);
        return canvas;
    };
    // Of letters larger than the picture, only a gap between two may lie in it.
    const bool isAsked = label.color.alpha() > 0 && !label.text.trimmed().isEmpty();
    if (isAsked && !QRectF(picture.rect()).contains(QRectF(place, text))) {
        const auto blank = transparent(picture.size(), picture);
        if (withText(blank) == blank)
            return {};
    }
    return withText(drawable(picture));
}

QImage PictureDrawing::composed(
    const QImage& picture, const QImage& overlay, const QPointF& place, double opacity)
{
    if (!std::isfinite(place.x()) || !std::isfinite(place.y()))
        return {};
    auto canvas = drawable(picture);
    QPainter painter(&canvas);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setOpacity(opacity);
    painter.drawImage(QPointF(place.x(), picture.height() - place.y() - overlay.height()), overlay);
    return canvas;
}
