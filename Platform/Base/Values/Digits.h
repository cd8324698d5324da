#pragma once

#include <charconv>
#include <optional>
#include <QString>

/// The number that these digits spell, perhaps after a sign. Nothing for any other text, blanks
/// around the digits included.
inline std::optional<qint64> numberOfDigits(const QString& text, int base = 10)
{
    const auto characters = text.toLatin1();
    const char* first = characters.constData();
    const char* const end = first + characters.size();
    if (characters.startsWith('+') && !characters.startsWith("+-"))
        ++first;
    qint64 number = 0;
    const auto result = std::from_chars(first, end, number, base);
    return result.ec == std::errc() && result.ptr == end ? std::optional(number) : std::nullopt;
}

/// Input methods for Chinese also write digits and signs that are as wide as a character.
inline QString withoutWideCharacters(QString text)
{
    for (auto& character : text) {
        if (character.decompositionTag() == QChar::Wide)
            character = character.decomposition().front();
    }
    return text;
}
