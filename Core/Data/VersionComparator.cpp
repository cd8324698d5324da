/*
 * Splits versions at the dots and compares the parts as numbers from the left, where the first
 * difference decides: "1.9" is less than "1.10.2" because 9 is less than 10.
 */
#include "Core/Data/VersionComparator.h"

#include <algorithm>
#include <QStringList>

namespace {

/// What isn't a decimal number counts as 0.
QList<qint64> numbers(const QString& version)
{
    QList<qint64> numbers;
    for (const auto& part : version.split('.', Qt::SkipEmptyParts)) {
        // toLongLong() alone would accept spaces around the digits; with this check "1. 9" gives 1
        // and 0.
        const bool isTrimmed = part.trimmed() == part;
        numbers.append(isTrimmed ? part.toLongLong() : 0);
    }
    return numbers;
}

}

int VersionComparator::compare(const QString& first, const QString& second)
{
    const auto left = numbers(first);
    const auto right = numbers(second);
    for (int index = 0; index < std::max(left.size(), right.size()); ++index) {
        // Past the end of the shorter list value() gives 0, so "1.2" equals "1.2.0".
        const auto difference = left.value(index) <=> right.value(index);
        if (difference != 0)
            return difference < 0 ? -1 : 1;
    }
    return 0;
}

bool VersionComparator::isLess(const QString& version, const QString& other)
{
    return compare(version, other) == -1;
}

bool VersionComparator::isAtLeast(const QString& version, const QString& minimum)
{
    return compare(version, minimum) != -1;
}
