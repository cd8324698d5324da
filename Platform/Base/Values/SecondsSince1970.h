#pragma once

#include <QDateTime>

/// The time as plugins and the helper's callers know it, with its milliseconds as the fraction.
inline double secondsSince1970(const QDateTime& date)
{
    return double(date.toMSecsSinceEpoch()) / 1000;
}
