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
/// As large as the user has left the last one of its kind.
void keepSize(QDialog& dialog, const QString& kind);
/// Makes it smaller when its buttons would lie below the edge of a small screen.
void fitOntoScreen(QWidget& window);
/// Back into sight when it was on a screen that has been unplugged.
void bringBack(QWidget& window);
/// Beside an open dialog that it would hide.
void stepAside(QDialog& dialog);
/// To where the two hide least of each other, if that is most of the smaller one now.
void moveBeside(QWindow& window, const QWindow& other);

}
