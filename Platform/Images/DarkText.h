#pragma once

#include <QImage>

/// The same grey picture with every text dark on white, whatever lies behind it: the parts of a
/// window differ, and a button's text is light on dark.
QImage darkText(const QImage& gray);
