#pragma once

#include <QRegularExpression>

/// A pattern for whole file names: `*` stands for any characters and `?` for one. The case of
/// letters doesn't matter, nor whether an accent is a sign of its own, as in names from a Mac.
class NamePattern {
public:
    explicit NamePattern(const QString& pattern);

    bool matches(const QString& name) const;

private:
    QRegularExpression m_expression;
};
