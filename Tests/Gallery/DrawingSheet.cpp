/*
 * Draws the SVG files of the resource folders into one grid, pictures first and symbols after
 * them. A single counter runs over both lists and gives each drawing its cell, where it appears in
 * three sizes above its file name.
 */
#include "Tests/Gallery/DrawingSheet.h"

#include "Platform/Images/Pictures.h"
#include "Platform/Images/Symbols.h"

#include <QDir>
#include <QPainter>

namespace {

constexpr int columns = 10;
constexpr QSize cell(150, 90);

QStringList drawings(const QString& folder)
{
    // A folder that isn't among the resources is tried as a plain path; if that doesn't exist
    // either, the list is empty.
    const auto path = Bundle::main().resource(folder);
    QStringList names;
    for (const auto& file : QDir(path.value_or(folder)).entryList({ "*.svg" }, QDir::Files))
        names += file.chopped(4);
    return names;
}

}

QImage drawingSheet(const QColor& background, const QColor& ink)
{
    const auto pictures
        = drawings("Images/Builtin") + drawings("Images/Windows") + drawings("Images");
    const auto symbols = drawings("Symbols");
    const auto count = int(pictures.size() + symbols.size());

    // Rounds up to whole rows: 23 drawings give (23 + 9) / 10 = 3 rows, 270 pixels high.
    QImage sheet(columns * cell.width(), (count + columns - 1) / columns * cell.height(),
        QImage::Format_RGB32);
    sheet.fill(background);
    QPainter painter(&sheet);
    painter.setPen(ink);
    auto font = painter.font();
    font.setPixelSize(10);
    painter.setFont(font);

    for (int i = 0; i < count; ++i) {
        const auto isSymbol = i >= pictures.size();
        const auto name = isSymbol ? symbols[i - pictures.size()] : pictures[i];
        const QRect area({ i % columns * cell.width(), i / columns * cell.height() }, cell);

        auto x = area.left() + 8;
        for (const int size : { 64, 32, 16 }) {
            const auto image
                = isSymbol ? Symbols::image(name, size, ink) : Pictures::image(name, size);
            // The images start at 8, 80 and 120 and are centred on one line, with tops at 4, 20
            // and 28.
            painter.drawImage(x, area.top() + 4 + (64 - size) / 2, image);
            x += size + 8;
        }
        const auto text = painter.fontMetrics().elidedText(name, Qt::ElideRight, cell.width() - 12);
        painter.drawText(area.adjusted(6, 70, -6, 0), text);
    }
    return sheet;
}
