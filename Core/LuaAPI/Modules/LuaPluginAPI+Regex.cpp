/*
 * Gives Lua plugins functions to test, find, split and replace text with regular expressions. A
 * handler reads its texts, has search compile the pattern and collect the matches, and passes them
 * to a small function that shapes the result. ofMatches and ofFirstMatch build such handlers;
 * replace builds its own, because its third text moves the options from index 2 to index 3. Errors
 * from compiling and searching are thrown again with the pattern in their message.
 */
#include "Core/LuaAPI/BoundedText.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/RegularExpression.h"

namespace {

using Match = RegularExpression::Match;
using Matches = RegularExpression::Matches;

RegularExpression compiled(LuaPluginAPI& api, const QString& pattern, const LuaOptions& options)
{
    try {
        // Options that are left out count as false. shouldEnd holds a reference to api, so the
        // expression must not outlive the call; search keeps it in a local variable.
        return RegularExpression(pattern,
            { .ignoresCase = options.boolean("ignoreCase").value_or(false),
                .anchorsMatchLines = options.boolean("multiline").value_or(false),
                .dotMatchesLineBreaks = options.boolean("dotMatchesLineSeparators").value_or(false),
                .shouldEnd = [&api] { return api.engine().stopsWork(); } });
    } catch (const AppError& error) {
        const auto message = "Invalid regex pattern '" + pattern + "': " + error.text();
        Log::error("[LuaPluginAPI] ", message);
        throw AppError("LuaPluginAPI", 1, message);
    }
}

QList<Match> search(LuaPluginAPI& api, const QString& text, const QString& pattern,
    const LuaOptions& options, Matches wanted)
{
    // Compiling stays outside the try block, so that the message about an invalid pattern isn't
    // wrapped in a second one about a failed search.
    auto expression = compiled(api, pattern, options);
    try {
        return expression.matches(text, wanted);
    } catch (const AppError& error) {
        throw AppError("LuaPluginAPI", 1,
            "Regex search failed for pattern '" + pattern + "': " + error.text());
    }
}

/// A function of a text and its matches.
template <class Work> LuaHandler ofMatches(Matches wanted, Work work)
{
    // The handler is called long after ofMatches has returned, so it captures wanted and work by
    // copy.
    return [=](LuaPluginAPI& api, const LuaArguments& arguments) -> LuaResult {
        const auto [text, pattern]
            = arguments.all<QString, QString>("Missing string or pattern argument");
        return LuaResult(work(text, search(api, text, pattern, arguments.options(2), wanted)));
    };
}

/// The same for the first match alone; nil when there is none.
template <class Work> LuaHandler ofFirstMatch(Work work)
{
    // Asking for the first match alone spares the search through the rest of the text.
    return ofMatches(Matches::First, [=](const QString& text, const QList<Match>& matches) {
        return matches.isEmpty() ? Value() : Value(work(text, matches.first()));
    });
}

QString groupText(const QString& text, const Match& match, qsizetype group)
{
    // A group that took no part in the match gives an empty text, so later groups keep their
    // places: "(a)|(b)" on "b" gives "" and "b".
    return match[group] ? match[group]->in(text) : QString();
}

QStringList groupTexts(const QString& text, const Match& match)
{
    QStringList texts;
    // Group 0 is the whole match, so the plugin's list begins with group 1.
    for (qsizetype group = 1; group < match.size(); ++group)
        texts.append(groupText(text, match, group));
    return texts;
}

Value matchTable(const QString& text, const Match& match)
{
    // Positions count from 0 in QString's UTF-16 units, and the end lies behind the last
    // character: "b+" in "abbc" gives start 1 and end 3. Lua's own string functions count from 1,
    // and in bytes.
    auto table = Value::dictionary({ { "match", groupText(text, match, 0) },
        { "start", match[0]->begin }, { "end", match[0]->end } });
    // match.size() includes the whole match, so a pattern without groups has size 1 and its table
    // gets no "groups" key.
    if (match.size() > 1)
        table.insert("groups", groupTexts(text, match));
    return table;
}

Value matchTables(const QString& text, const QList<Match>& matches)
{
    Value::List tables;
    for (const auto& match : matches)
        tables.append(matchTable(text, match));
    return tables;
}

QStringList matchedTexts(const QString& text, const QList<Match>& matches)
{
    QStringList texts;
    for (const auto& match : matches)
        texts.append(groupText(text, match, 0));
    return texts;
}

Value groupsOrNil(const QString& text, const Match& match)
{
    // A pattern without groups gives nil here, and so does a text without a match, through
    // ofFirstMatch.
    return match.size() > 1 ? Value(groupTexts(text, match)) : Value();
}

QStringList split(const QString& text, const QList<Match>& matches)
{
    QStringList parts;
    // begin is where the last match ended, which relies on matches that come in order and don't
    // overlap. "a,b,,c" split at "," gives "a", "b", "" and "c".
    qsizetype begin = 0;
    for (const auto& match : matches) {
        parts.append(text.sliced(begin, match[0]->begin - begin));
        begin = match[0]->end;
    }
    // The rest is added even when it is empty: "a," gives "a" and "", and a text without a match
    // comes back as the only part.
    parts.append(text.sliced(begin));
    return parts;
}

/// Puts the groups into a template: `$1` is the first one, and a backslash takes the next
/// character's meaning away.
void appendReplacement(
    const QString& pattern, const QString& text, const Match& match, BoundedText& result)
{
    // Gives -1 behind the end as well as for other characters, so the code below can look ahead
    // without checking the length.
    const auto digitAt = [&](qsizetype place) {
        return place < pattern.size() && pattern[place] >= '0' && pattern[place] <= '9'
            ? pattern[place].unicode() - '0'
            : -1;
    };
    for (qsizetype place = 0; place < pattern.size(); ++place) {
        // The character after a backslash is copied as it is, so `\$1` puts in "$1" and not a
        // group. A backslash at the very end has nothing to act on and is copied itself.
        if (pattern[place] == '\\' && place + 1 < pattern.size()) {
            result.append(QStringView(pattern).sliced(++place, 1));
        } else if (pattern[place] == '$' && digitAt(place + 1) >= 0) {
            // match.size() is one more than the number of groups. With three groups it is 4, so
            // `$12` stops at group 1 and the 2 is copied as text; with twelve it is 13, and group
            // 12 is taken. `$0` is the whole match.
            qsizetype group = digitAt(++place);
            // As many digits as there are groups for: `$12` may be group 1 and a 2.
            while (digitAt(place + 1) >= 0 && group * 10 + digitAt(place + 1) < match.size())
                group = group * 10 + digitAt(++place);
            // A number without a group adds nothing, and its digit is used up: with two groups,
            // `$3` disappears from the result.
            if (group < match.size())
                result.append(groupText(text, match, group));
        } else {
            result.append(QStringView(pattern).sliced(place, 1));
        }
    }
}

LuaHandler replace(Matches wanted)
{
    return [wanted](LuaPluginAPI& api, const LuaArguments& arguments) -> LuaResult {
        const auto [text, pattern, replacement] = arguments.all<QString, QString, QString>(
            "Missing string, pattern or replacement argument");
        BoundedText result;
        qsizetype begin = 0;
        for (const auto& match : search(api, text, pattern, arguments.options(3), wanted)) {
            // The text between two matches is copied unchanged before each replacement. Replacing
            // "\d" by "#" in "a1b2" gives "a#b#" for all matches; for the first alone, the rest is
            // copied after the loop and gives "a#b2".
            result.append(QStringView(text).sliced(begin, match[0]->begin - begin));
            appendReplacement(replacement, text, match, result);
            begin = match[0]->end;
        }
        result.append(QStringView(text).sliced(begin));
        return result.text();
    };
}

}

const LuaAPIModule& regexModule()
{
    // Handlers that look at one match ask for Matches::First; those that list, split or replace
    // throughout ask for Matches::All.
    static const LuaAPIModule module {
        .path = "app.regex",
        .functions = {
            { .name = "match", .handler = ofFirstMatch(matchTable) },
            { .name = "matchAll", .handler = ofMatches(Matches::All, matchTables) },
            { .name = "test",
                .handler = ofMatches(Matches::First,
                    [](const QString&, const QList<Match>& matches) { return !matches.isEmpty(); }),
                .failureValue = false },
            { .name = "find",
                .handler = ofFirstMatch([](const QString& text, const Match& match) {
                    return groupText(text, match, 0);
                }) },
            { .name = "findAll", .handler = ofMatches(Matches::All, matchedTexts) },
            { .name = "groups", .handler = ofFirstMatch(groupsOrNil) },
            { .name = "replace", .handler = replace(Matches::First) },
            { .name = "replaceAll", .handler = replace(Matches::All) },
            { .name = "split", .handler = ofMatches(Matches::All, split) },
        },
    };
    return module;
}
