/*
 * Builds an icon from a picture and a second pixmap for selected rows, which is made from the
 * picture's transparency. The white silhouette serves as that pixmap for symbols and as the edge
 * around anything else.
 */
#include "Core/UI/RowIcon.h"

#include "Core/Data/IconLoader.h"

#include <QPainter>

namespace {

QImage whiteShape(const QImage& picture)
{
    auto shape = picture.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    QPainter painter(&shape);
    // Keeps the alpha and replaces the colour, so a half transparent pixel becomes half
    // transparent white.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(shape.rect(), Qt::white);
    return shape;
}

/// A blue picture would be lost on the blue of a selected row.
QImage withEdge(const QImage& picture, const QImage& whiteShape)
{
    auto edged = whiteShape;
    edged.fill(Qt::transparent);
    QPainter painter(&edged);
    // One pixel to each side, with the picture on top. The size stays the same, so the edge is cut
    // off where the picture reaches the border.
    for (const auto& side : { QPoint(-1, 0), QPoint(1, 0), QPoint(0, -1), QPoint(0, 1) })
        painter.drawImage(side, whiteShape);
    painter.drawImage(QPoint(), picture);
    return edged;
}

}

QIcon rowIcon(const QImage& picture)
{
    QIcon icon(QPixmap::fromImage(picture));
    if (picture.isNull())
        return icon;
    const auto white = whiteShape(picture);
    const auto selected
        = QPixmap::fromImage(IconLoader::isSymbol(picture) ? white : withEdge(picture, white));
    // Menus call it so.
    for (const auto mode : { QIcon::Selected, QIcon::Active })
        icon.addPixmap(selected, mode);
    return icon;
}
