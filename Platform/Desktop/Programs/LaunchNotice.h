#pragma once

#include <QByteArray>

/// Announces to the desktop that the user has just asked for a window of another program, and
/// answers the id that this program has to name. The new window of a program that runs already
/// would open behind the one in use otherwise. Programs that name none, such as Caja, are known by
/// the class of their windows.
QByteArray announceLaunch(const QByteArray& windowClass = {});
