#pragma once

#include "Platform/Base/Values/Value.h"

/// Rows of text, their cells separated by a delimiter. Cells with a delimiter, quotes or line
/// breaks stand in quotes.
class CsvText {
public:
    /// Reads any text; a quote that isn't closed holds all the rest. The delimiter is one
    /// character. Throws when there are more cells than a plugin can hold.
    static QList<QStringList> parse(const QString& text, const QString& delimiter);
    /// Without a line break at the end.
    static QString text(const QList<QStringList>& rows, const QString& delimiter);
};
