#pragma once

#include <cmath>
#include <QLocale>

/// The shortest digits that read back as the same number, never those of an integer: "3.0",
/// "100000.0", "0.0005". Only very small and very large numbers have an exponent, as in "1e-07".
inline QString realText(double number)
{
    const auto size = std::abs(number);
    const bool isPlain = size == 0 || (size >= 1e-4 && size < 1e16);
    const auto digits
        = QString::number(number, isPlain ? 'f' : 'e', QLocale::FloatingPointShortest);
    return isPlain && !digits.contains('.') ? digits + ".0" : digits;
}
