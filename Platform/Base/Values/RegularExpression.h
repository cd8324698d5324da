#pragma once

#include "Platform/Base/Values/TextRange.h"

#include <functional>
#include <memory>
#include <optional>
#include <QList>

struct URegularExpression;

/// A search pattern in ICU's dialect. A search that takes too long is given up, so that no pattern
/// can hold up its caller for good. One thread at a time.
class RegularExpression {
public:
    /// For menus, which have to appear at once. Nothing when the pattern isn't valid.
    static std::optional<RegularExpression> compile(const QString& pattern);
    /// Is the pattern found anywhere in the text? Nothing when the search was given up.
    std::optional<bool> isFoundIn(const QString& text);

    struct Options {
        bool ignoresCase = false;
        /// `^` and `$` also match at the beginning and the end of each line.
        bool anchorsMatchLines = false;
        bool dotMatchesLineBreaks = false;
        /// Long searches ask now and then whether they should be given up.
        std::function<bool()> shouldEnd = [] { return false; };
    };
    /// For searches that may take a minute. Throws an AppError that says what is wrong with the
    /// pattern.
    RegularExpression(const QString& pattern, const Options& options);

    /// The whole match, then each group; nothing for one that took no part.
    using Match = QList<std::optional<TextRange>>;
    enum class Matches { First, All };
    /// Throws an AppError when the search is given up.
    QList<Match> matches(const QString& text, Matches wanted);
    /// In ICU's steps of some hundred matching operations: about a minute. A test can shorten it.
    inline static int timeLimit = 500'000;

private:
    struct Close {
        void operator()(URegularExpression* expression) const;
    };
    explicit RegularExpression(URegularExpression* expression)
        : m_expression(expression)
    {
    }

    std::unique_ptr<URegularExpression, Close> m_expression;
    std::function<bool()> m_shouldEnd;
};
