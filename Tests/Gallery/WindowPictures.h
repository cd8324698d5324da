#pragma once

#include <QString>

/// Saves pictures of all windows, light and dark, in the language and at the scale that this
/// process runs with. The names of the files begin with `prefix`.
void saveWindowPictures(const QString& prefix);
