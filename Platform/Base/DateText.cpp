/*
 * Converts a QDateTime to seconds since 1970 and lets the user's calendar write them, to the
 * minute or to the second.
 */
#include "Platform/Base/DateText.h"

#include "Platform/Base/Values/UserCalendar.h"

namespace {

// Milliseconds stay as a fraction: 1500 becomes 1.5.
double secondsSinceEpoch(const QDateTime& date) { return double(date.toMSecsSinceEpoch()) / 1000; }

}

QString dateText(const QDateTime& date)
{
    return UserCalendar().text(secondsSinceEpoch(date), UserCalendar::Precision::Minutes);
}

QString exactDateText(const QDateTime& date)
{
    return UserCalendar().text(secondsSinceEpoch(date), UserCalendar::Precision::Seconds);
}
