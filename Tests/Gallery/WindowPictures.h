#pragma once

#include <functional>
#include <QString>

class QWidget;

/// Saves pictures of all windows, light and dark, in the language and at the scale that this
/// process runs with. The names of the files begin with `prefix`.
void saveWindowPictures(const QString& prefix);

/// Saves the window as it looks when it has settled.
void savePicture(QWidget& window, const QString& path);

/// Where it is given, gets each window instead, with the path that its picture would have.
inline std::function<void(QWidget& window, const QString& path)> lookAtWindow;
