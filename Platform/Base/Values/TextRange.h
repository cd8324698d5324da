#pragma once

#include <QString>

/// A stretch of a text, in QString's units.
struct TextRange {
    qsizetype begin;
    qsizetype end;

    QString in(const QString& text) const { return text.sliced(begin, end - begin); }
};
