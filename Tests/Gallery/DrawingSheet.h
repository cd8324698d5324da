#pragma once

#include <QImage>

/// All pictures and symbols with their names, at the sizes that menus and windows use.
QImage drawingSheet(const QColor& background, const QColor& ink);
