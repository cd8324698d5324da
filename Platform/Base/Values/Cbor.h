#pragma once

#include "Platform/Base/Values/Value.h"

/// Values in the binary form that goes over local sockets.
class Cbor {
public:
    /// Throws an AppError for anything but one whole value.
    static Value parse(const QByteArray& bytes);
    static QByteArray bytes(const Value& value);
};
