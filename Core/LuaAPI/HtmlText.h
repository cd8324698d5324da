#pragma once

#include <QString>

/// Text in HTML pages.
class HtmlText {
public:
    static QString encoded(QString text);
    /// Decodes numbers and the names amp, lt, gt, quot, apos and nbsp. All else stays as it is.
    static QString decoded(const QString& text);
};
