#pragma once

#include <QString>

/// The questions, file panel and progress panels that plugins show.
void saveDialogPictures(const QString& prefix);
