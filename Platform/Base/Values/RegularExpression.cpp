#include "Platform/Base/Values/RegularExpression.h"

#include <unicode/uregex.h>

namespace {

// In ICU's steps of some hundred matching operations: about two milliseconds.
constexpr int timeLimit = 20;

const UChar* characters(const QString& text)
{
    return reinterpret_cast<const UChar*>(text.utf16());
}

}

void RegularExpression::Close::operator()(URegularExpression* expression) const
{
    uregex_close(expression);
}

std::optional<RegularExpression> RegularExpression::compile(const QString& pattern)
{
    UErrorCode status = U_ZERO_ERROR;
    auto* expression = uregex_open(
        characters(pattern), static_cast<int32_t>(pattern.size()), 0, nullptr, &status);
    if (U_FAILURE(status)) {
        uregex_close(expression);
        return std::nullopt;
    }
    uregex_setTimeLimit(expression, timeLimit, &status);
    return RegularExpression(expression);
}

std::optional<bool> RegularExpression::isFoundIn(const QString& text)
{
    UErrorCode status = U_ZERO_ERROR;
    uregex_setText(
        m_expression.get(), characters(text), static_cast<int32_t>(text.size()), &status);
    const bool isFound = uregex_find(m_expression.get(), 0, &status);
    return U_SUCCESS(status) ? std::optional(isFound) : std::nullopt;
}
