/*
 * Splits text into the characters that people count, with ICU's break iterator, and searches
 * without cutting such a character apart. Texts whose units all stand alone skip ICU: an empty
 * list of starts then means that places and character numbers are the same. A search runs on the
 * decomposed (NFD) forms of both texts, keeps hits that begin and end between characters, and
 * carries them back to the original by character number. Starts and decomposed forms of recent
 * texts are remembered per thread.
 */
#include "Platform/Base/Values/Characters.h"

#include "Platform/Base/Values/IcuText.h"

#include <algorithm>
#include <array>
#include <unicode/ubrk.h>
#include <unicode/unorm2.h>
#include <unicode/ustring.h>

namespace {

/// Below it nothing joins the sign before, apart from the LF behind a CR.
constexpr QChar firstAccent(0x300);
/// Below it no letter consists of a letter and an accent.
constexpr QChar firstAccented(0xC0);

// The iterator reads the string's own buffer without a copy, so the text must outlive it
// unchanged. The caller closes it.
UBreakIterator* openIterator(const QString& text)
{
    UErrorCode status = U_ZERO_ERROR;
    return ubrk_open(UBRK_CHARACTER, "", icuCharacters(text), icuLength(text), &status);
}

/// Never joins its neighbours: Latin and Chinese letters with their punctuation.
bool isAlwaysAlone(QChar unit)
{
    const auto isBetween
        = [&](char16_t first, char16_t last) { return unit >= first && unit <= last; };
    // CR is left out because an LF behind it belongs to it. LF needs no exception: it joins only a
    // CR, and that CR already sends the whole text to ICU.
    return (unit < firstAccent && unit != '\r') || isBetween(u'一', 0x9FFF)
        || isBetween(u'\u2010', u'…') || isBetween(0x3000, u'〟') || isBetween(u'！', u'～');
}

/// Much faster than to look for their ends.
bool eachTakesOneUnit(const QString& text) { return std::ranges::all_of(text, isAlwaysAlone); }

/// Where each character begins, then the end of the text. Empty when each takes one unit.
QList<qsizetype> findStarts(const QString& text)
{
    if (eachTakesOneUnit(text))
        return {};
    QList<qsizetype> starts;
    auto* iterator = openIterator(text);
    // The last boundary is the end of the text, which gives the extra entry: "e", U+0301, "x"
    // gives 0, 2, 3.
    for (auto start = ubrk_first(iterator); start != UBRK_DONE; start = ubrk_next(iterator))
        starts.append(start);
    ubrk_close(iterator);
    return starts;
}

/// Plugins ask for one character or word after the other in the same text, so what the last two
/// gave stays known: a text and its form with separate accents.
template <class Result> Result remembered(Result (*find)(const QString&), const QString& text)
{
    constexpr qsizetype longestKept = 1 << 21;
    if (text.size() > longestKept)
        return find(text);
    // There is one pair of places per Result type and thread, not per function. A second function
    // with the same Result would be given the first one's answers.
    thread_local std::array<std::pair<QString, Result>, 2> known;
    if (known[0].first != text) {
        // The newest text stays in front. With B, A known, asking for A only swaps them, while
        // asking for C swaps and then overwrites A, the older one, which leaves C, B.
        std::swap(known[0], known[1]);
        if (known[0].first != text)
            known[0] = { text, find(text) };
    }
    return known[0].second;
}

QString withSeparateAccents(const QString& text)
{
    if (std::ranges::all_of(text, [](QChar unit) { return unit < firstAccented; }))
        return text;
    UErrorCode status = U_ZERO_ERROR;
    const auto* form = unorm2_getNFDInstance(&status);
    if (unorm2_isNormalized(form, icuCharacters(text), icuLength(text), &status))
        return text;
    // The room is a guess. Where decomposing needs more, icuText calls again with the length that
    // ICU reported.
    return icuText(
        [&](UChar* buffer, int32_t size, UErrorCode* error) {
            return unorm2_normalize(
                form, icuCharacters(text), icuLength(text), buffer, size, error);
        },
        text.size() + text.size() / 4 + 8);
}

}

Characters::Characters(const QString& text)
    : m_text(text)
    , m_starts(remembered(findStarts, text))
{
}

qsizetype Characters::count() const
{
    // The end of the text is an entry too, but no character: starts 0, 2, 3 are two characters.
    return m_starts.isEmpty() ? m_text.size() : m_starts.size() - 1;
}

qsizetype Characters::position(qsizetype number) const
{
    return m_starts.isEmpty() ? number : m_starts[number];
}

qsizetype Characters::numberAt(qsizetype position) const
{
    if (m_starts.isEmpty())
        return position;
    // The first start beyond the position belongs to the next character, so the one before it
    // holds the position. With starts 0, 2, 3, position 1 gives 0, and the end, 3, gives 2, which
    // equals count().
    return std::ranges::upper_bound(m_starts, position) - m_starts.begin() - 1;
}

QString Characters::slice(qsizetype first, qsizetype last) const
{
    return m_text.sliced(position(first), position(last) - position(first));
}

QString Characters::upper(const QString& text)
{
    // The result can be longer than the text: "ß" becomes "SS", so icuText needs its second
    // attempt.
    return icuText(
        [&](UChar* buffer, int32_t size, UErrorCode* status) {
            return u_strToUpper(buffer, size, icuCharacters(text), icuLength(text), "", status);
        },
        text.size());
}

QString Characters::lower(const QString& text)
{
    return icuText(
        [&](UChar* buffer, int32_t size, UErrorCode* status) {
            return u_strToLower(buffer, size, icuCharacters(text), icuLength(text), "", status);
        },
        text.size());
}

void CharacterSearch::Close::operator()(UBreakIterator* iterator) const { ubrk_close(iterator); }

CharacterSearch::CharacterSearch(const QString& text, const QString& wanted)
    : m_original(text)
    , m_text(remembered(withSeparateAccents, text))
    , m_wanted(withSeparateAccents(wanted))
{
    // Only where the forms differ must hits be carried back; inOriginal takes the missing tables
    // as the sign that they needn't. The two tables together fill both places that remembered()
    // has for starts.
    if (m_text != m_original) {
        m_characters.emplace(m_text);
        m_originalCharacters.emplace(m_original);
    }
}

std::optional<TextRange> CharacterSearch::first() const
{
    const auto range = next(0);
    return range ? std::optional(inOriginal(*range)) : std::nullopt;
}

std::optional<TextRange> CharacterSearch::last() const
{
    if (m_wanted.isEmpty() || m_wanted.size() > m_text.size())
        return std::nullopt;
    auto begin = m_text.size() - m_wanted.size();
    // The test for begin >= 0 has to come before the call: after a misfit at 0, begin is -1, which
    // lastIndexOf takes as the last place in the text, and the search would start over.
    while (begin >= 0 && (begin = m_text.lastIndexOf(m_wanted, begin)) >= 0) {
        const TextRange range { begin, begin + m_wanted.size() };
        if (fits(range))
            return inOriginal(range);
        --begin;
    }
    return std::nullopt;
}

QList<TextRange> CharacterSearch::all() const
{
    QList<TextRange> ranges;
    // Goes on in the decomposed text, where next() counts; only the results are converted. "aa" in
    // "aaaa" gives 0 to 2 and 2 to 4.
    for (auto range = next(0); range; range = next(range->end))
        ranges.append(inOriginal(*range));
    return ranges;
}

bool CharacterSearch::isAtBeginning() const
{
    return m_text.startsWith(m_wanted) && isBetweenCharacters(m_wanted.size());
}

bool CharacterSearch::isAtEnd() const
{
    return m_text.endsWith(m_wanted) && isBetweenCharacters(m_text.size() - m_wanted.size());
}

std::optional<TextRange> CharacterSearch::next(qsizetype from) const
{
    if (m_wanted.isEmpty())
        return std::nullopt;
    // After a misfit the search moves on by a single unit, since a fitting hit may overlap the one
    // refused.
    for (auto begin = m_text.indexOf(m_wanted, from); begin >= 0;
         begin = m_text.indexOf(m_wanted, begin + 1)) {
        const TextRange range { begin, begin + m_wanted.size() };
        if (fits(range))
            return range;
    }
    return std::nullopt;
}

bool CharacterSearch::fits(const TextRange& range) const
{
    return isBetweenCharacters(range.begin) && isBetweenCharacters(range.end);
}

bool CharacterSearch::isBetweenCharacters(qsizetype position) const
{
    if (position == 0 || position == m_text.size())
        return true;
    // CR LF may be cut, so that texts of other systems can be split into lines.
    if (m_text[position - 1] < firstAccent && m_text[position] < firstAccent)
        return true;
    // Opened at the first doubtful place and then kept, as many searches never need it. It is
    // changed from const methods, so one object must not be used by two threads at once.
    if (!m_iterator)
        m_iterator.reset(openIterator(m_text));
    return ubrk_isBoundary(m_iterator.get(), static_cast<int32_t>(position));
}

TextRange CharacterSearch::inOriginal(const TextRange& range) const
{
    if (!m_characters)
        return range;
    // Both forms of a text have the same number of characters.
    const auto place = [&](qsizetype position) {
        // In "é!" with é as one unit, "!" is found at 2 to 3 of the decomposed text. Place 2 is
        // the start of character 1, which begins at 1 in the original; place 3 becomes 2. The
        // distance from the character's start matters for an LF found behind its CR.
        const auto number = m_characters->numberAt(position);
        return m_originalCharacters->position(number) + position - m_characters->position(number);
    };
    return { place(range.begin), place(range.end) };
}
