/*
 * Searches texts with ICU's regular expressions, either briefly for menus or at length for
 * searches that the caller can stop. An expression is compiled once, together with its time limit,
 * and each search then sets its own text. ICU keeps a pointer to that text and no copy, so the
 * string has to live until the search is over. Failures become an empty optional on the way
 * through compile and isFoundIn, and an AppError on the other.
 */
#include "Platform/Base/Values/RegularExpression.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/IcuText.h"

#include <unicode/uregex.h>

namespace {

// About two milliseconds.
constexpr int timeLimitForMenus = 20;

// Some gigabytes.
constexpr qsizetype mostMatches = 16 << 20;

/// "U_REGEX_MISMATCHED_PAREN" in plain words.
QString reason(UErrorCode status)
{
    auto name = QString::fromLatin1(u_errorName(status));
    // Codes outside the regex group work too: "U_ILLEGAL_ARGUMENT_ERROR" becomes "illegal argument
    // error".
    return name.remove("U_").remove("REGEX_").replace('_', ' ').toLower();
}

[[noreturn]] void fail(const QString& reason) { throw AppError("RegularExpression", 1, reason); }

}

void RegularExpression::Close::operator()(URegularExpression* expression) const
{
    uregex_close(expression);
}

std::optional<RegularExpression> RegularExpression::compile(const QString& pattern)
{
    UErrorCode status = U_ZERO_ERROR;
    RegularExpression expression(
        uregex_open(icuCharacters(pattern), icuLength(pattern), 0, nullptr, &status));
    uregex_setTimeLimit(expression.m_expression.get(), timeLimitForMenus, &status);
    // ICU's functions do nothing once the status is a failure, so one check covers both calls.
    return U_SUCCESS(status) ? std::optional(std::move(expression)) : std::nullopt;
}

std::optional<bool> RegularExpression::isFoundIn(const QString& text)
{
    UErrorCode status = U_ZERO_ERROR;
    uregex_setText(m_expression.get(), icuCharacters(text), icuLength(text), &status);
    const bool isFound = uregex_find(m_expression.get(), 0, &status);
    return U_SUCCESS(status) ? std::optional(isFound) : std::nullopt;
}

RegularExpression::RegularExpression(const QString& pattern, const Options& options)
    : m_shouldEnd(options.shouldEnd)
{
    const uint32_t flags = (options.ignoresCase ? UREGEX_CASE_INSENSITIVE : 0)
        | (options.anchorsMatchLines ? UREGEX_MULTILINE : 0)
        | (options.dotMatchesLineBreaks ? UREGEX_DOTALL : 0);
    UErrorCode status = U_ZERO_ERROR;
    UParseError place {};
    m_expression.reset(
        uregex_open(icuCharacters(pattern), icuLength(pattern), flags, &place, &status));
    if (U_FAILURE(status))
        fail(reason(status) + " at position " + QString::number(place.offset));
    uregex_setTimeLimit(m_expression.get(), timeLimit, &status);
}

QList<RegularExpression::Match> RegularExpression::matches(const QString& text, Matches wanted)
{
    auto* expression = m_expression.get();
    UErrorCode status = U_ZERO_ERROR;
    uregex_setText(expression, icuCharacters(text), icuLength(text), &status);
    const int groupCount = uregex_groupCount(expression, &status);
    const auto goesOn = [](const void* shouldEnd, int32_t) -> UBool {
        return !(*static_cast<const std::function<bool()>*>(shouldEnd))();
    };
    // Set for each search because it takes the address of m_shouldEnd, which is another one after
    // the object has been moved. When the function asks for the end, ICU stops with a failure
    // status, which ends the loop and throws below.
    uregex_setMatchCallback(expression, goesOn, &m_shouldEnd, &status);
    QList<Match> matches;
    while (uregex_findNext(expression, &status)) {
        Match match;
        // Group 0 is the whole match, hence `<=`: "(a)|(b)" in "b" gives 0 to 1, nothing, and 0 to
        // 1.
        for (int group = 0; group <= groupCount; ++group) {
            const int begin = uregex_start(expression, group, &status);
            match.append(begin < 0
                    ? std::nullopt
                    : std::optional(TextRange { begin, uregex_end(expression, group, &status) }));
        }
        matches.append(match);
        if (wanted == Matches::First)
            break;
        if (matches.size() == mostMatches)
            fail("too many matches");
    }
    if (U_FAILURE(status))
        fail(reason(status));
    return matches;
}
