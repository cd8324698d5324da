#pragma once

#include <QSize>

class QDialog;
class QScreen;
class QWidget;
class QWindow;

/// Where our own windows lie on the screen.
namespace WindowPlaces {

/// What a window's contents can take of the screen, its title bar and borders left aside.
QSize roomOn(const QScreen& screen);

/// Into the middle of the screen in use, unless the window has been moved already.
void center(QWidget& window);
/// Makes it smaller when its buttons would lie below the edge of a small screen.
void fitOntoScreen(QWidget& window);
/// Back into sight when it was on a screen that has been unplugged.
void bringBack(QWidget& window);
/// Beside an open dialog that it would hide.
void stepAside(QDialog& dialog);
/// To where most of it can be seen, if the other one in front hides it.
void comeOutFromBehind(QWindow& window, const QWindow& front);

}
