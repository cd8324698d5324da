#pragma once

#include <QRegularExpression>

/// A pattern for whole file names: `*` stands for any characters and `?` for one. The case of
/// letters doesn't matter.
class NamePattern {
public:
    explicit NamePattern(const QString& pattern);

    bool matches(const QString& name) const { return m_expression.match(name).hasMatch(); }

private:
    QRegularExpression m_expression;
};
