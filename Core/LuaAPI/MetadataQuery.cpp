/*
 * Turns the text of a search into one nested function that tells whether a file fits. The parser
 * descends from `||` over `&&` to parentheses and single comparisons, and each level hands its
 * finished function to the one above. All reading happens in the constructor, so mistakes in the
 * text surface there as an AppError, and times such as `$time.now` are fixed then rather than at
 * each match. Later matches only fetch the named values of a file and run the stored tests on
 * them.
 */
#include "Core/LuaAPI/MetadataQuery.h"

#include "Core/LuaAPI/FileMetadata.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/ComposedText.h"
#include "Platform/Base/Values/SecondsSince1970.h"

#include <compare>
#include <QLocale>
#include <QRegularExpression>

namespace {

using Condition = std::function<bool(const FileMetadata&)>;
/// Does one value of a file fit?
using Test = std::function<bool(const Value&)>;

// Being [[noreturn]], it may stand at the end of functions that owe a value, as in timeNamed().
[[noreturn]] void fail(const QString& reason) { throw AppError("MetadataQuery", 1, reason); }

double secondsOf(const QDateTime& date)
{
    if (!date.isValid())
        fail("No such time");
    return secondsSince1970(date);
}

/// "$time.today(-1)" and the like, as seconds since 1970.
double timeNamed(const QString& name, const QString& argument)
{
    if (name == "iso")
        return secondsOf(QDateTime::fromString(argument.trimmed(), Qt::ISODate));
    bool isNumber = true;
    // No argument counts as 0. Text that isn't a whole number, or doesn't fit an int, clears the
    // flag. The unit depends on the name: seconds for "now", days for "today", else weeks, months
    // or years.
    const int count = argument.trimmed().isEmpty() ? 0 : argument.toInt(&isNumber);
    if (!isNumber)
        fail("No number: " + argument);
    const auto today = QDate::currentDate();
    if (name == "now")
        return secondsOf(QDateTime::currentDateTime()) + count;
    if (name == "today")
        return secondsOf(today.addDays(count).startOfDay());
    if (name == "this_week") {
        // Days since the week began. On a Wednesday (3) with Monday (1) first this is (3 - 1 + 7)
        // % 7 = 2, and with Sunday (7) first it is 3. Without the + 7 the latter would be -4.
        const int sinceStart = (today.dayOfWeek() - QLocale().firstDayOfWeek() + 7) % 7;
        return secondsOf(today.addDays(qint64(count) * 7 - sinceStart).startOfDay());
    }
    if (name == "this_month")
        return secondsOf(QDate(today.year(), today.month(), 1).addMonths(count).startOfDay());
    if (name == "this_year")
        return secondsOf(QDate(today.year(), 1, 1).addYears(count).startOfDay());
    fail("Unknown time: " + name);
}

// An unordered result, as NaN gives, holds for no sign. "!=" doesn't get here, because
// comparison() turns it into a negated "==".
bool holds(std::partial_ordering order, const QString& comparison)
{
    if (comparison == "==")
        return order == 0;
    if (comparison == "<")
        return order < 0;
    if (comparison == "<=")
        return order <= 0;
    return comparison == ">" ? order > 0 : order >= 0;
}

// Flags count as 1 and 0, so `== 1` finds what is true.
std::optional<double> numberOf(const Value& value)
{
    const auto flag = value.boolean();
    return flag ? std::optional<double>(*flag) : value.number();
}

Test numberTest(const QString& comparison, double wanted)
{
    return [=](const Value& value) {
        const auto number = numberOf(value);
        return number && holds(*number <=> wanted, comparison);
    };
}

/// A text of the query, in pieces between its wildcards.
struct Pattern {
    // Starts with one empty piece so that last() has something to append to: "*.md" becomes "" and
    // ".md".
    QStringList pieces { QString() };
    QString modifiers;

    /// Without what the modifiers say doesn't matter.
    QString folded(QString text) const
    {
        // With 'd', "é" splits into "e" and a combining mark, which is then removed. Query and
        // file values both pass through here, so they stay comparable.
        if (modifiers.contains('d')) {
            static const QRegularExpression accents("\\p{Mn}+");
            text = text.normalized(QString::NormalizationForm_D).remove(accents);
        }
        text = composed(text);
        return modifiers.contains('c') ? text.toCaseFolded() : text;
    }

    QRegularExpression expression() const
    {
        QStringList escaped;
        // Escaped piece by piece, before joining, so that only the wildcards act as an expression:
        // "*.md" gives `.*\.md`.
        for (const auto& piece : pieces)
            escaped.append(QRegularExpression::escape(folded(piece)));
        const auto pattern = escaped.join(".*");
        // Lets a wildcard span line breaks, and lets \w know letters beyond ASCII, on which the
        // word borders below rely.
        const auto options = QRegularExpression::DotMatchesEverythingOption
            | QRegularExpression::UseUnicodePropertiesOption;
        // With 'w' a hit inside the text is enough if no word character touches it: "cat" fits "a
        // cat sat" but not "concat". Otherwise the whole text must fit.
        return QRegularExpression(modifiers.contains('w')
                ? "(?<!\\w)(?:" + pattern + ")(?!\\w)"
                : QRegularExpression::anchoredPattern(pattern),
            options);
    }
};

Test textTest(const QString& comparison, const Pattern& pattern)
{
    // Compiled once here, not for each file. Only "==" heeds wildcards; for an order such as "<"
    // the star is compared as a plain character.
    return [=, expression = pattern.expression(),
               wanted = pattern.folded(pattern.pieces.join('*'))](const Value& value) {
        const auto text = value.text();
        if (!text)
            return false;
        const auto folded = pattern.folded(*text);
        if (comparison == "==")
            return expression.match(folded).hasMatch();
        return holds(folded.compare(wanted) <=> 0, comparison);
    };
}

Condition conditionFor(const QString& name, const Test& test)
{
    // One fitting element of a list is enough. An empty list fits nothing, and so satisfies "!=".
    return [=](const FileMetadata& file) {
        const auto value = file.value(name);
        const auto list = value.list();
        return list ? std::ranges::any_of(*list, test) : test(value);
    };
}

// Each reading method starts at m_position and leaves it behind what it has read. A failure throws
// and ends the whole parse, so nothing has to be restored.
class Parser {
public:
    explicit Parser(const QString& text)
        : m_text(text)
    {
    }

    Condition whole()
    {
        const auto condition = anyOf();
        skipBlanks();
        if (m_position < m_text.size())
            fail("Not understood: " + m_text.sliced(m_position));
        return condition;
    }

private:
    Condition anyOf()
    {
        auto condition = allOf();
        // Each operand is a full allOf(), so `a || b && c` means `a || (b && c)`. The right side
        // is parsed while the closure is made; only its evaluation is skipped when the left side
        // fits.
        while (take("||"))
            condition = [first = condition, second = allOf()](
                            const FileMetadata& file) { return first(file) || second(file); };
        return condition;
    }

    Condition allOf()
    {
        auto condition = one();
        while (take("&&"))
            condition = [first = condition, second = one()](
                            const FileMetadata& file) { return first(file) && second(file); };
        return condition;
    }

    Condition one()
    {
        // Each level takes room on the stack.
        constexpr int deepest = 100;
        if (!take("("))
            return comparison();
        // Counts the parentheses open at once, not all in the text: 100 nested ones pass, the
        // 101st fails.
        if (++m_depth > deepest)
            fail("Too many parentheses");
        const auto condition = anyOf();
        expect(")");
        --m_depth;
        return condition;
    }

    Condition comparison()
    {
        // The first alternative that fits wins, so "<=" must stand before "<"; otherwise its "="
        // would be left over.
        static const QRegularExpression comparisons("==|!=|<=|>=|<|>");
        const auto name = word("\\w+");
        if (name == "InRange")
            return range();
        requireKept(name);
        const auto sign = word(comparisons.pattern());
        if (sign != "!=")
            return conditionFor(name, test(sign));
        // Of several types or tags none may be equal.
        return std::not_fn(conditionFor(name, test("==")));
    }

    Condition range()
    {
        expect("(");
        const auto name = word("\\w+");
        requireKept(name);
        expect(",");
        const auto from = test(">=");
        expect(",");
        const auto to = test("<=");
        expect(")");
        // Both bounds must hold for the same element. With the values 1 and 10, `InRange(x, 3, 5)`
        // fails, though `x >= 3 && x <= 5` holds.
        return conditionFor(name, [=](const Value& value) { return from(value) && to(value); });
    }

    /// A search for what nobody keeps would look as if there were no such file.
    static void requireKept(const QString& name)
    {
        if (!FileMetadata::names().contains(name))
            fail("No file has this attribute: " + name);
    }

    /// Reads the value to compare with.
    Test test(const QString& comparison)
    {
        if (take("$time."))
            return numberTest(comparison, time());
        for (const QChar quote : { '"', '\'' }) {
            if (take(quote))
                return textTest(comparison, pattern(quote));
        }
        return numberTest(comparison, word("[+-]?\\d+(\\.\\d+)?([eE][+-]?\\d+)?").toDouble());
    }

    double time()
    {
        const auto name = word("\\w+");
        if (!take("("))
            return timeNamed(name, {});
        const auto end = m_text.indexOf(')', m_position);
        if (end < 0)
            fail("A parenthesis isn't closed");
        const auto argument = m_text.sliced(m_position, end - m_position);
        m_position = end + 1;
        return timeNamed(name, argument);
    }

    Pattern pattern(QChar quote)
    {
        Pattern pattern;
        for (; m_position < m_text.size() && m_text[m_position] != quote; ++m_position) {
            // Checked before a backslash is skipped, so `\*` lands in the piece as a plain star.
            if (m_text[m_position] == '*') {
                pattern.pieces.append(QString());
                continue;
            }
            // The character behind a backslash means itself.
            if (m_text[m_position] == '\\' && m_position + 1 < m_text.size())
                ++m_position;
            pattern.pieces.last() += m_text[m_position];
        }
        if (m_position >= m_text.size())
            fail("A text isn't closed");
        ++m_position;
        // Modifiers must follow the quote directly; after a blank they would be left over and fail
        // the parse.
        while (m_position < m_text.size() && QString("cdw").contains(m_text[m_position]))
            pattern.modifiers += m_text[m_position++];
        return pattern;
    }

    void skipBlanks()
    {
        while (m_position < m_text.size() && m_text[m_position].isSpace())
            ++m_position;
    }

    // Passes blanks in any case but the symbol only when it is there, so callers can try one
    // alternative after another.
    bool take(const QString& symbol)
    {
        skipBlanks();
        if (!QStringView(m_text).sliced(m_position).startsWith(symbol))
            return false;
        m_position += symbol.size();
        return true;
    }

    void expect(const QString& symbol)
    {
        if (!take(symbol))
            fail(symbol + " is missing");
    }

    QString word(const QString& pattern)
    {
        skipBlanks();
        // Anchored at the position; otherwise the search would skip over what it can't read to a
        // later hit.
        const auto match = QRegularExpression(pattern).match(m_text, m_position,
            QRegularExpression::NormalMatch, QRegularExpression::AnchorAtOffsetMatchOption);
        if (!match.hasMatch())
            fail("Not understood: " + m_text.sliced(m_position));
        m_position += match.capturedLength();
        return match.captured();
    }

    const QString m_text;
    qsizetype m_position = 0;
    int m_depth = 0;
};

}

// The parser ends with this line, while the condition lives on: its closures hold copies and
// nothing of the parser.
MetadataQuery::MetadataQuery(const QString& text)
    : m_condition(Parser(text).whole())
{
}
