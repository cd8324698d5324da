/*
 * Turns a typed list of pages into groups of page numbers, one group for each part between commas.
 * The constructor first brings the various commas and dashes to "," and "-", then trims each part
 * and has it expanded against the page count. A part that yields no page leaves no group, and
 * parts that overlap keep their duplicates, also in the joined list.
 */
#include "Core/LuaAPI/PageSelection.h"

#include "Platform/Base/Values/Digits.h"

#include <numeric>
#include <QRegularExpression>

namespace {

/// Without blanks around it; line breaks stay.
QString withoutBlanks(QStringView text)
{
    const auto isBlank = [](QChar character) {
        return character == '\t' || character.category() == QChar::Separator_Space;
    };
    while (!text.isEmpty() && isBlank(text.front()))
        text = text.sliced(1);
    while (!text.isEmpty() && isBlank(text.back()))
        text.chop(1);
    return text.toString();
}

QList<int> pagesOf(const QString& part, int pageCount)
{
    const auto limits = part.split('-', Qt::SkipEmptyParts);
    const bool isRange = part.contains('-');
    // A range needs exactly two ends, so "3-", "-3" and "1-2-3" yield nothing. A lone number
    // serves as both ends below.
    if (limits.size() != (isRange ? 2 : 1))
        return {};
    const auto first = numberOfDigits(withoutBlanks(limits.first()));
    const auto last = numberOfDigits(withoutBlanks(limits.last()));
    // A lone 0 is refused here, while a range may begin at 0 and is raised to 1 below.
    if (!first || !last || (!isRange && *first < 1))
        return {};
    // With 10 pages, "0-3" gives 1 to 3, "8-20" gives 8 to 10, and "12-15" gives nothing because
    // its end falls to 10.
    const auto start = std::max<qint64>(*first, 1);
    const auto end = std::min<qint64>(*last, pageCount);
    if (end < start)
        return {};
    QList<int> pages(end - start + 1);
    std::iota(pages.begin(), pages.end(), int(start));
    return pages;
}

}

PageSelection::PageSelection(const QString& text, int pageCount)
{
    // Input methods for Chinese write "1，3－5", people there also "1、3～5", and documents "3–5".
    static const QRegularExpression dashes(QStringLiteral("[~–—]"));
    const auto plain = withoutWideCharacters(text).replace(u'、', u',').replace(dashes, "-");
    for (const auto& part : plain.split(',', Qt::SkipEmptyParts)) {
        const auto pages = pagesOf(withoutBlanks(part), pageCount);
        if (!pages.isEmpty())
            m_groups.append(pages);
    }
}

QList<int> PageSelection::pages() const
{
    QList<int> pages;
    for (const auto& group : m_groups)
        pages += group;
    return pages;
}
