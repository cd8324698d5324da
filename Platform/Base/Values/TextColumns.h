#pragma once

#include <algorithm>
#include <QString>

/// The width of a text in columns, of which Chinese letters take two.
inline qsizetype textColumns(const QString& text)
{
    constexpr QChar firstWide(0x1100);
    return text.size()
        + std::ranges::count_if(text, [](QChar letter) { return letter >= firstWide; });
}
