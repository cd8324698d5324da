#pragma once

#include <QDateTime>

/// Date and time for the user, in the words of the language: "2026年3月4日 17:05", "Mar 4, 2026,
/// 5:05 PM".
QString dateText(const QDateTime& date);
/// The same with seconds, for what may have been made in one minute.
QString exactDateText(const QDateTime& date);
