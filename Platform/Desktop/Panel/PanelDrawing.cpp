/*
 * Draws what stands in the panel: an icon, with the title beside it where there is room, or the
 * title alone, as large as the place allows. `neededWidth()`, `showsTitle()` and `image()` count
 * with the same sizes and margins, so a change to one has to reach the others, or the tool tip
 * leaves out a title that is cut. With a text colour, letters and masks are drawn in it; without
 * one they are white with a dark edge.
 */
#include "Platform/Desktop/Panel/PanelDrawing.h"

#include "Platform/Desktop/Look/Appearance.h"

#include <algorithm>
#include <cmath>
#include <QPainter>
#include <QPainterPath>
#include <span>

namespace {

constexpr int titleSize = 13;
constexpr int leastTitleSize = 8;
/// Letters look right when they are drawn a little narrower than they are.
constexpr double narrowest = 0.85;
constexpr int titleMargin = 4;
/// One title could fill the panel otherwise.
constexpr int widestTitle = 240;
const QColor edgeColor(0, 0, 0, 150);

// Brightness becomes opacity: a white opaque pixel stays at 255, the black edge of a mask falls
// from 150 to 0. The colours have to be free of their alpha here, hence the conversion, or the
// alpha would count twice.
QImage tinted(QImage image, const QColor& color)
{
    image.convertTo(QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y) {
        auto* line = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (auto& pixel : std::span(line, size_t(image.width()))) {
            pixel = qRgba(
                color.red(), color.green(), color.blue(), qAlpha(pixel) * qGray(pixel) / 255);
        }
    }
    return image;
}

QImage filled(QImage shape, const QColor& color)
{
    QPainter painter(&shape);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(shape.rect(), color);
    return shape;
}

int widthOf(const QString& text, int size)
{
    return int(std::ceil(QFontMetricsF(Appearance::font(size)).horizontalAdvance(text)));
}

/// Two lines of about the same length; one where the text has no blank.
QStringList halves(const QString& text)
{
    // `2 * blank - size` is twice the distance from the middle. In "Mon 12 Jan", 10 characters
    // long, the blank at 3 gives 4 and that at 6 gives 2, so the lines are "Mon 12" and "Jan".
    qsizetype best = -1;
    for (auto blank = text.indexOf(' '); blank >= 0; blank = text.indexOf(' ', blank + 1)) {
        if (best < 0 || qAbs(2 * blank - text.size()) < qAbs(2 * best - text.size()))
            best = blank;
    }
    return best < 0 ? QStringList(text) : QStringList { text.left(best), text.mid(best + 1) };
}

struct Lines {
    QStringList texts;
    int size;
    /// And in letters of a usual size.
    bool isWhole;
};

/// Small places get small letters, in two lines if need be.
Lines fit(const QString& title, int width)
{
    for (int size = titleSize; size >= leastTitleSize; --size) {
        if (widthOf(title, size) <= width)
            return { { title }, size, true };
    }
    auto lines = halves(title);
    // Panels don't grow with the user's texts, and even small letters tell more than "1…".
    constexpr int usualSize = PanelDrawing::usualSize;
    // A place half as wide as usual allows letters down to 4; from the usual width on the bound is
    // 8 and the loop runs once. The 1 keeps very narrow places from a size of 0.
    const int smallest = std::max(1, leastTitleSize * std::min(width, usualSize) / usualSize);
    for (int size = leastTitleSize; size >= smallest; --size) {
        const auto fits
            = [&](const QString& line) { return widthOf(line, size) * narrowest <= width; };
        if (std::ranges::all_of(lines, fits))
            return { lines, size, size == leastTitleSize };
    }
    // With a width of 20, a line of 23 is left for `drawLine()` to narrow, as 23 * 0.85 is 19.55;
    // one of 24 comes to 20.4 and is shortened.
    for (auto& line : lines) {
        // A number that is merely cut would be another one.
        if (widthOf(line, leastTitleSize) * narrowest > width)
            line = QFontMetrics(Appearance::font(leastTitleSize))
                       .elidedText(line, Qt::ElideRight, width);
    }
    return { lines, leastTitleSize, false };
}

void drawLine(QPainter& painter, const QRect& rect, const QString& text, int size,
    const std::optional<QColor>& color)
{
    const auto font = Appearance::font(size);
    const auto width = widthOf(text, size);
    // Narrower letters where these are all that a title lacks to fit. As a property of the font,
    // Chinese ones beside an English font would ignore it.
    const bool isNarrowed = width > rect.width() && width * narrowest <= rect.width();
    // Centres the capitals, not the font's full height: 24 high with capitals of 9 puts the
    // baseline 16 down.
    const auto baseline = rect.y() + (rect.height() + QFontMetrics(font).capHeight()) / 2;
    painter.save();
    painter.translate(rect.x() + std::max(0, (rect.width() - width) / 2), baseline);
    painter.scale(isNarrowed ? double(rect.width()) / width : 1, 1);
    if (color) {
        painter.setFont(font);
        painter.setPen(*color);
        painter.drawText(0, 0, text);
    } else {
        QPainterPath path;
        path.addText(0, 0, font, text);
        // Half of the stroke lies inside the letters and is covered by the filling; an edge of 1
        // remains.
        painter.strokePath(path, QPen(edgeColor, 2));
        painter.fillPath(path, Qt::white);
    }
    painter.restore();
}

}

int PanelDrawing::neededWidth() const
{
    const auto iconWidth = icon.isNull() ? 0 : usualSize;
    // A title of 50 takes 58 alone, with a margin on both sides, and 54 beside an icon.
    const auto titleWidth = title.isEmpty()
        ? 0
        : std::min(widthOf(title, titleSize), widestTitle) + (icon.isNull() ? 2 : 1) * titleMargin;
    return std::max(usualSize, iconWidth + titleWidth);
}

bool PanelDrawing::showsTitle(const QSize& size) const
{
    if (title.isEmpty())
        return true;
    if (icon.isNull())
        return fit(title, size.width()).isWhole;
    return size.width() >= neededWidth() && widthOf(title, titleSize) <= widestTitle;
}

QImage PanelDrawing::image(
    const QSize& size, qreal pixelRatio, const std::optional<QColor>& color) const
{
    QImage image((QSizeF(size) * pixelRatio).toSize(), QImage::Format_ARGB32_Premultiplied);
    image.setDevicePixelRatio(pixelRatio);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);

    QRect titleRect({ 0, 0 }, size);
    if (!icon.isNull()) {
        const auto hasRoom = !title.isEmpty() && size.width() >= neededWidth();
        const QRect iconRect(0, 0, hasRoom ? usualSize : size.width(), size.height());
        const auto picture = icon.pixmap(iconRect.size(), pixelRatio).toImage();
        QRectF place({}, picture.deviceIndependentSize());
        place.moveCenter(QRectF(iconRect).center());
        // An icon with colours of its own keeps them; only a mask takes the text colour.
        painter.drawImage(place, color && icon.isMask() ? tinted(picture, *color) : picture);
        if (!hasRoom)
            return image;
        titleRect.setLeft(iconRect.right() + 1);
        // In a place of just `neededWidth()`, what is left is exactly as wide as the title.
        titleRect.setRight(titleRect.right() - titleMargin);
        painter.setClipRect(titleRect);
        const auto shown = widthOf(title, titleSize) <= widestTitle
            ? title
            : QFontMetrics(Appearance::font(titleSize))
                  .elidedText(title, Qt::ElideRight, titleRect.width());
        drawLine(painter, titleRect, shown, titleSize, color);
        return image;
    }
    const auto lines = fit(title, size.width());
    // `fit()` answers at least one line, also for an empty title, so this never divides by 0.
    const auto height = size.height() / int(lines.texts.size());
    for (int index = 0; index < lines.texts.size(); ++index) {
        const QRect line(0, index * height, size.width(), height);
        drawLine(painter, line, lines.texts[index], lines.size, color);
    }
    return image;
}

QIcon PanelDrawing::mask(const QImage& picture)
{
    constexpr int pixelsPerPoint = 4;
    constexpr int pictureSize = 18 * pixelsPerPoint;
    constexpr int margin = (usualSize * pixelsPerPoint - pictureSize) / 2;
    auto shape
        = picture.convertToFormat(QImage::Format_ARGB32_Premultiplied)
              .scaled(pictureSize, pictureSize, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    // A ratio brought along by the picture would make it smaller in the drawing.
    shape.setDevicePixelRatio(1);

    QImage drawing(usualSize * pixelsPerPoint, usualSize * pixelsPerPoint,
        QImage::Format_ARGB32_Premultiplied);
    drawing.fill(Qt::transparent);
    QPainter painter(&drawing);
    const auto edge = filled(shape, edgeColor);
    constexpr int edgeWidth = pixelsPerPoint;
    // Nine copies, moved by up to a point each way, make the dark edge around the white shape.
    // `tinted()` drops it again when there is a text colour.
    for (const int x : { -edgeWidth, 0, edgeWidth }) {
        for (const int y : { -edgeWidth, 0, edgeWidth })
            painter.drawImage(margin + x, margin + y, edge);
    }
    painter.drawImage(margin, margin, filled(shape, Qt::white));
    painter.end();
    // Set after the painting, which counts in pixels.
    drawing.setDevicePixelRatio(pixelsPerPoint);
    QIcon icon(QPixmap::fromImage(drawing));
    icon.setIsMask(true);
    return icon;
}
