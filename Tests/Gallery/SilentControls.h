#pragma once

#include <QStringList>

class QWidget;

/// The controls of a window that a screen reader can't name, and texts that it leaves out. A line
/// for each.
QStringList silentControls(const QWidget& window);
