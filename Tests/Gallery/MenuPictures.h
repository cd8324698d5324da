#pragma once

#include <QString>

/// Saves pictures of the menus outside the windows and of the icon in the panel, in the colours of
/// the moment. The names of the files begin with `prefix`.
void saveMenuPictures(const QString& prefix);
