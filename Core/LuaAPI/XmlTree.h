#pragma once

#include "Platform/Base/Values/Value.h"

/// XML as nested tables with `tag`, `attributes`, `text` and `children`.
class XmlTree {
public:
    /// The root element. Throws an AppError with the parser's words.
    static Value parse(const QString& text);
    /// With the declaration; every element ends with a line break. Throws for what no element can
    /// be made of.
    static QString text(const Value& root);
};
