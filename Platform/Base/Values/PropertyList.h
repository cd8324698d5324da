#pragma once

#include "Platform/Base/Values/Value.h"

/// The program's one property-list codec.
class PropertyList {
public:
    enum class Form { Xml, Binary };

    /// Reads either form; throws an AppError for anything else.
    static Value parse(const QByteArray& bytes);
    static QByteArray bytes(const Value& value, Form form);
};
