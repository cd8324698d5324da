#pragma once

#include <QString>

/// A path that somebody has typed or pasted: perhaps with "~", in quotation marks, or as the
/// address of a file.
QString typedPath(const QString& text);
