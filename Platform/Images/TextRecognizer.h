#pragma once

#include "Platform/Base/AppError.h"

#include <QImage>
#include <QStringList>

/// Reads the text in pictures.
class TextRecognizer {
public:
    struct Line {
        QString text;
        /// 0 to 1.
        double confidence;
    };
    enum class Level { Fast, Accurate };
    enum class Layout {
        /// Lines in columns, which are read one after the other.
        Page,
        /// Short texts anywhere, as in windows; from the top.
        Screen,
    };
    struct Options {
        /// Without any English and Chinese are read together.
        QStringList languages {};
        Level level = Level::Accurate;
        Layout layout = Layout::Page;
    };

    /// Line by line. A language that isn't installed and a picture that is too large are AppErrors.
    static QList<Line> recognize(const QImage& picture, const Options& options);

    /// Codes such as "en-US" and "zh-Hans" of the languages that are installed.
    static QStringList languages();
};
