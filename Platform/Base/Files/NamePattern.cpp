/*
 * Translates the pattern once into an anchored regular expression; patterns and names are both
 * composed before they meet.
 */
#include "Platform/Base/Files/NamePattern.h"

#include "Platform/Base/Values/ComposedText.h"

// Escaping comes first, so dots stay dots: "a.b*" becomes "a\.b.*".
NamePattern::NamePattern(const QString& pattern)
    : m_expression(
        QRegularExpression::anchoredPattern(
            QRegularExpression::escape(composed(pattern)).replace("\\*", ".*").replace("\\?", ".")),
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption)
{
}

bool NamePattern::matches(const QString& name) const
{
    return m_expression.match(composed(name)).hasMatch();
}
