#pragma once

#include <QIcon>

/// An item's picture. On a selected row a symbol is white, and the others get a white edge.
QIcon rowIcon(const QImage& picture);
