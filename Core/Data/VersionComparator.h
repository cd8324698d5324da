#pragma once

#include <QString>

/// Compares versions such as "1.9" and "1.10.2" number by number.
class VersionComparator {
public:
    /// -1, 0 or 1.
    static int compare(const QString& first, const QString& second);
    static bool isLess(const QString& version, const QString& other);
    static bool isAtLeast(const QString& version, const QString& minimum);
};
