#pragma once

#include <functional>
#include <QList>
#include <QPointer>
#include <QString>
#include <QWidget>

/// Saves pictures of all windows, light and dark, in the language and at the scale that this
/// process runs with. The names of the files begin with `prefix`.
void saveWindowPictures(const QString& prefix);

/// Saves the window as it looks when it has settled.
void savePicture(QWidget& window, const QString& path);

/// For taking pictures of them: some may go meanwhile.
QList<QPointer<QWidget>> presentWindows();

/// Where it is given, gets each window instead, with the path that its picture would have.
inline std::function<void(QWidget& window, const QString& path)> lookAtWindow;
