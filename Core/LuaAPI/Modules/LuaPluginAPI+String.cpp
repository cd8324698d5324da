#include "Core/LuaAPI/BoundedText.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/LuaAPI/TextFunctions.h"
#include "Platform/Base/Values/Characters.h"
#include "Platform/Base/Values/RealText.h"
#include "Platform/Base/Values/TruncatedNumber.h"

#include <algorithm>
#include <QRegularExpression>

namespace {

/// A function of one text.
template <class Work> LuaHandler ofString(Work work)
{
    return ofText("Missing string argument", work);
}

/// A function of two texts; the failure names the second one.
template <class Work> LuaHandler ofStringAnd(const QString& second, Work work)
{
    return ofTwoTexts("Missing string or " + second + " argument", work);
}

/// A place or count, as Lua's own functions take it: half of a length may have a fraction.
std::optional<qint64> wholePart(const LuaArguments& arguments, qsizetype index)
{
    return arguments.number(index) ? truncatedNumber(arguments.value(index)) : std::nullopt;
}

/// A function of a text and a whole number.
template <class Work> LuaHandler ofTextAndNumber(const QString& failure, Work work)
{
    return [=](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto text = arguments.text(0);
        const auto number = wholePart(arguments, 1);
        return text && number ? LuaResult(work(*text, *number, arguments))
                              : LuaResult::failure(failure);
    };
}

QString trimLeft(const QString& text)
{
    const Characters characters(text);
    qsizetype first = 0;
    while (first < characters.count() && text[characters.position(first)].isSpace())
        ++first;
    return characters.slice(first, characters.count());
}

QString trimRight(const QString& text)
{
    const Characters characters(text);
    auto last = characters.count();
    while (last > 0 && text[characters.position(last - 1)].isSpace())
        --last;
    return characters.slice(0, last);
}

QStringList split(const QString& text, const QString& separator)
{
    QStringList parts;
    if (separator.isEmpty()) {
        const Characters characters(text);
        checkListSize(characters.count());
        for (qsizetype number = 0; number < characters.count(); ++number)
            parts.append(characters.at(number));
        return parts;
    }
    qsizetype begin = 0;
    const auto separators = CharacterSearch(text, separator).all();
    checkListSize(separators.size());
    for (const auto& range : separators) {
        parts.append(text.sliced(begin, range.begin - begin));
        begin = range.end;
    }
    parts.append(text.sliced(begin));
    return parts;
}

LuaResult join(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [items, separator]
        = arguments.all<Value::List, QString>("Missing array or separator argument");
    BoundedText text;
    for (qsizetype index = 0; index < items.size(); ++index) {
        if (index > 0)
            text.append(separator);
        text.append(textForm(items.at(index)));
    }
    return text.text();
}

QString capitalized(const QString& word)
{
    const Characters characters(word);
    if (characters.count() == 0)
        return {};
    return Characters::upper(characters.at(0))
        + Characters::lower(characters.slice(1, characters.count()));
}

/// What stands between signs that are no letters, accents or digits, in any script.
QStringList words(const QString& text)
{
    static const QRegularExpression separators("[^\\p{L}\\p{M}\\p{N}]+");
    return text.split(separators, Qt::SkipEmptyParts);
}

QString camelCase(const QString& text)
{
    QString result;
    for (const auto& word : words(text))
        result += result.isEmpty() ? Characters::lower(word) : capitalized(word);
    return result;
}

QString snakeCase(const QString& text)
{
    static const QRegularExpression capital("(?<!^)(?=\\p{Lu})");
    return words(Characters::lower(QString(text).replace(capital, "_"))).join('_');
}

QString kebabCase(const QString& text) { return snakeCase(text).replace('_', '-'); }

QString formatted(const Value& value, QChar kind)
{
    const auto number = value.number();
    if (const auto whole = truncatedNumber(value); whole && kind == 'd')
        return QString::number(*whole);
    return kind == 'f' && number ? realText(*number) : textForm(value);
}

LuaResult format(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [pattern] = arguments.all<QString>("Missing template argument");
    static const QRegularExpression placeholder("%[sd@f]");
    BoundedText text;
    qsizetype begin = 0;
    qsizetype argument = 1;
    for (const auto& match : placeholder.globalMatch(pattern)) {
        if (argument == arguments.count())
            break;
        text.append(QStringView(pattern).sliced(begin, match.capturedStart() - begin));
        text.append(formatted(arguments.value(argument++), match.captured().back()));
        begin = match.capturedEnd();
    }
    text.append(QStringView(pattern).sliced(begin));
    return text.text();
}

enum class Side { Left, Right };

LuaHandler pad(Side side)
{
    return ofTextAndNumber("Missing string or length argument",
        [side](const QString& text, qint64 length, const LuaArguments& arguments) {
            const auto count = std::max<qint64>(length, 0) - Characters(text).count();
            BoundedText padded;
            if (side == Side::Right)
                padded.append(text);
            padded.append(arguments.text(2).value_or(" "), count);
            if (side == Side::Left)
                padded.append(text);
            return padded.text();
        });
}

QString repeated(const QString& text, qint64 count, const LuaArguments&)
{
    BoundedText result;
    result.append(text, count);
    return result.text();
}

QString reversed(const QString& text)
{
    const Characters characters(text);
    QString result;
    result.reserve(text.size());
    for (auto number = characters.count(); number > 0; --number)
        result += characters.at(number - 1);
    return result;
}

QString substring(const QString& text, qint64 start, const LuaArguments& arguments)
{
    const Characters characters(text);
    const auto first = std::clamp<qint64>(start, 0, characters.count());
    const auto last = std::min<qint64>(
        wholePart(arguments, 2).value_or(characters.count()), characters.count());
    return first < last ? characters.slice(first, last) : QString();
}

LuaResult charAt(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto text = arguments.text(0);
    const auto number = wholePart(arguments, 1);
    const Characters characters(text.value_or(QString()));
    if (!number || *number < 0 || *number >= characters.count())
        return LuaResult::failure("Invalid string or index argument");
    return characters.at(*number);
}

/// The number of the character where a match begins, or -1.
LuaHandler positionOf(std::optional<TextRange> (CharacterSearch::*find)() const)
{
    return [find](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto text = arguments.text(0).value_or(QString());
        const CharacterSearch search(text, arguments.text(1).value_or(QString()));
        const auto range = (search.*find)();
        return range ? Characters(text).numberAt(range->begin) : -1;
    };
}

QString withReplaced(
    const QString& text, const QList<TextRange>& ranges, const QString& replacement)
{
    BoundedText result;
    qsizetype begin = 0;
    for (const auto& range : ranges) {
        result.append(QStringView(text).sliced(begin, range.begin - begin));
        result.append(replacement);
        begin = range.end;
    }
    result.append(QStringView(text).sliced(begin));
    return result.text();
}

enum class Matches { First, All };

QString replaced(
    const QString& text, const QString& old, const QString& replacement, Matches matches)
{
    const CharacterSearch search(text, old);
    if (matches == Matches::All)
        return withReplaced(text, search.all(), replacement);
    const auto first = search.first();
    return first ? withReplaced(text, { *first }, replacement) : text;
}

LuaHandler replace(Matches matches)
{
    return [matches](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto [text, old, replacement]
            = arguments.all<QString, QString, QString>("Missing string, old or new argument");
        return replaced(text, old, replacement, matches);
    };
}

LuaHandler remove(Matches matches)
{
    return ofStringAnd("substr", [matches](const QString& text, const QString& old) {
        return replaced(text, old, QString(), matches);
    });
}

}

const LuaAPIModule& stringModule()
{
    static const LuaAPIModule module {
        .path = "app.string",
        .functions = {
            { .name = "trim",
                .handler = ofString([](const QString& text) { return text.trimmed(); }) },
            { .name = "trimLeft", .handler = ofString(trimLeft) },
            { .name = "trimRight", .handler = ofString(trimRight) },
            { .name = "split", .handler = ofStringAnd("separator", split) },
            { .name = "join", .handler = join },
            { .name = "startsWith",
                .handler = ofStringAnd("prefix", [](const QString& text, const QString& prefix) {
                    return CharacterSearch(text, prefix).isAtBeginning();
                }),
                .failureValue = false },
            { .name = "endsWith",
                .handler = ofStringAnd("suffix", [](const QString& text, const QString& suffix) {
                    return CharacterSearch(text, suffix).isAtEnd();
                }),
                .failureValue = false },
            { .name = "contains",
                .handler = ofStringAnd("substr", [](const QString& text, const QString& wanted) {
                    return CharacterSearch(text, wanted).first().has_value();
                }),
                .failureValue = false },
            { .name = "isEmpty",
                .handler = [](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
                    return arguments.text(0).value_or(QString()).trimmed().isEmpty();
                } },
            { .name = "upper", .handler = ofString(Characters::upper) },
            { .name = "lower", .handler = ofString(Characters::lower) },
            { .name = "capitalize", .handler = ofString(capitalized) },
            { .name = "camelCase", .handler = ofString(camelCase) },
            { .name = "snakeCase", .handler = ofString(snakeCase) },
            { .name = "kebabCase", .handler = ofString(kebabCase) },
            { .name = "format", .handler = format },
            { .name = "padLeft", .handler = pad(Side::Left) },
            { .name = "padRight", .handler = pad(Side::Right) },
            { .name = "repeat",
                .handler = ofTextAndNumber("Missing string or count argument", repeated) },
            { .name = "reverse", .handler = ofString(reversed) },
            { .name = "substring",
                .handler = ofTextAndNumber("Missing string or start argument", substring) },
            { .name = "charAt", .handler = charAt },
            { .name = "indexOf", .handler = positionOf(&CharacterSearch::first) },
            { .name = "lastIndexOf", .handler = positionOf(&CharacterSearch::last) },
            { .name = "length",
                .handler = [](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
                    return Characters(arguments.text(0).value_or(QString())).count();
                } },
            { .name = "replace", .handler = replace(Matches::First) },
            { .name = "replaceAll", .handler = replace(Matches::All) },
            { .name = "remove", .handler = remove(Matches::First) },
            { .name = "removeAll", .handler = remove(Matches::All) },
        },
    };
    return module;
}
