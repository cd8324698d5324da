#include "Platform/Base/Files/NamePattern.h"

NamePattern::NamePattern(const QString& pattern)
    : m_expression(QRegularExpression::anchoredPattern(
                       QRegularExpression::escape(pattern.normalized(QString::NormalizationForm_C))
                           .replace("\\*", ".*")
                           .replace("\\?", ".")),
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption)
{
}

bool NamePattern::matches(const QString& name) const
{
    return m_expression.match(name.normalized(QString::NormalizationForm_C)).hasMatch();
}
