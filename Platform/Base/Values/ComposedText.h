#pragma once

#include <QString>

/// A text in which each letter with an accent is one character, as keyboards write it. In names of
/// files from a Mac the accent is one of its own.
inline QString composed(const QString& text)
{
    return text.normalized(QString::NormalizationForm_C);
}
