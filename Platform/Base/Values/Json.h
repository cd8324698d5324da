#pragma once

#include "Platform/Base/Values/Value.h"

/// The program's one JSON codec.
class Json {
public:
    enum class Layout { Compact, Indented };

    /// Any top-level value; a byte-order mark is skipped. Throws an AppError with the place of
    /// the fault.
    static Value parse(const QByteArray& bytes);
    static Value parse(const QString& text) { return parse(text.toUtf8()); }

    /// Sorted keys, `/` written `\/`. Throws for numbers that aren't finite, keys that aren't
    /// text, bytes and dates.
    static QString text(const Value& value, Layout layout = Layout::Compact);
};
