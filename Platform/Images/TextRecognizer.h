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

    /// Line by line. Without languages English and Chinese are read together; one that isn't
    /// installed is an AppError.
    static QList<Line> recognize(
        const QImage& picture, const QStringList& languages = {}, Level level = Level::Accurate);

    /// Codes such as "en-US" and "zh-Hans" of the languages that are installed.
    static QStringList languages();
};
