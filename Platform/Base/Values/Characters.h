#pragma once

#include "Platform/Base/Values/TextRange.h"

#include <memory>
#include <optional>
#include <QList>

struct UBreakIterator;

/// Text in the characters that people count: a letter with its accents, an emoji with its skin
/// tone and the line break CR LF are one each.
class Characters {
public:
    explicit Characters(const QString& text);

    qsizetype count() const;
    /// From the first character up to the last one, which stays out.
    QString slice(qsizetype first, qsizetype last) const;
    QString at(qsizetype number) const { return slice(number, number + 1); }

    /// The number of the character that holds this place in the text.
    qsizetype numberAt(qsizetype position) const;
    /// Where a character begins, or the end of the text.
    qsizetype position(qsizetype number) const;

    /// By the rules of Unicode, whatever the user's language.
    static QString upper(const QString& text);
    static QString lower(const QString& text);

private:
    const QString m_text;
    /// Where each begins, then the end of the text. Empty when each takes one unit.
    QList<qsizetype> m_starts;
};

/// Finds one text in another. Both forms of an accented letter are equal, and a letter isn't found
/// where an accent follows it.
class CharacterSearch {
public:
    CharacterSearch(const QString& text, const QString& wanted);

    /// An empty text is found nowhere.
    std::optional<TextRange> first() const;
    std::optional<TextRange> last() const;
    /// From the left, without overlaps.
    QList<TextRange> all() const;
    /// An empty text stands at both ends of every text.
    bool isAtBeginning() const;
    bool isAtEnd() const;

private:
    struct Close {
        void operator()(UBreakIterator* iterator) const;
    };

    /// In the text with separate accents, as the two functions behind it.
    std::optional<TextRange> next(qsizetype from) const;
    bool fits(const TextRange& range) const;
    bool isBetweenCharacters(qsizetype position) const;
    TextRange inOriginal(const TextRange& range) const;

    const QString m_original;
    /// Both with each accent a sign of its own.
    const QString m_text;
    const QString m_wanted;
    mutable std::unique_ptr<UBreakIterator, Close> m_iterator;
    /// Of both texts, where they differ.
    std::optional<Characters> m_characters;
    std::optional<Characters> m_originalCharacters;
};
