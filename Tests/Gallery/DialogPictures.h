#pragma once

#include <QString>

/// The questions and progress panels that plugins show.
void saveDialogPictures(const QString& prefix);
