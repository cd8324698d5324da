#pragma once

#include <QUuid>

/// A name that nothing else has, of hexadecimal digits and hyphens.
inline QString uniqueId() { return QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper(); }
