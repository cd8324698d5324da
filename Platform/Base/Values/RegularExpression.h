#pragma once

#include <memory>
#include <optional>
#include <QString>

struct URegularExpression;

/// A search pattern in ICU's dialect. A search that takes too long is given up, so that no pattern
/// can hold up its caller. One thread at a time.
class RegularExpression {
public:
    /// Nothing when the pattern isn't valid.
    static std::optional<RegularExpression> compile(const QString& pattern);

    /// Is the pattern found anywhere in the text? Nothing when the search was given up.
    std::optional<bool> isFoundIn(const QString& text);

private:
    struct Close {
        void operator()(URegularExpression* expression) const;
    };
    explicit RegularExpression(URegularExpression* expression)
        : m_expression(expression)
    {
    }

    std::unique_ptr<URegularExpression, Close> m_expression;
};
