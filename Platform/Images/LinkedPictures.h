#pragma once

#include <QStringList>

class QFileDevice;

/// Qt opens whatever a drawing names as a picture in it: a pipe, whose end never comes, or the
/// drawing itself, until the program crashes.
namespace LinkedPictures {

/// The addresses in a drawing's text but for photos that lie in it.
QStringList in(const QByteArray& drawing);
/// Would Qt get stuck in one of them, or in the drawing's own length? Other pictures do no harm.
bool areTraps(const QFileDevice& drawing);

}
