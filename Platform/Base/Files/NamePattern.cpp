#include "Platform/Base/Files/NamePattern.h"

NamePattern::NamePattern(const QString& pattern)
    : m_expression(
        QRegularExpression::anchoredPattern(
            QRegularExpression::escape(pattern).replace("\\*", ".*").replace("\\?", ".")),
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption)
{
}
