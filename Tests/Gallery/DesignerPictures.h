#pragma once

#include <QString>

/// The editor of both menus: searched, empty, partly switched off, with a drag over it.
void saveDesignerPictures(const QString& prefix);
