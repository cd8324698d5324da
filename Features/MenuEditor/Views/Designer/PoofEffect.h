#pragma once

class QPoint;

/// A small cloud on the screen, where something has been thrown away.
void showPoof(const QPoint& center);
