#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/UserCalendar.h"

#include <QRegularExpression>

#include <algorithm>
#include <cmath>

namespace {

using Unit = UserCalendar::Unit;
using Field = UserCalendar::Field;

const auto fullPattern = QStringLiteral("yyyy-MM-dd HH:mm:ss");

/// Their names in both numbers; `diff` counts with lengths that never change.
struct UnitRow {
    const char* singular;
    const char* plural;
    Unit unit;
    double seconds;
};
constexpr UnitRow units[] {
    { "year", "years", Unit::Year, 31557600 },
    { "month", "months", Unit::Month, 2630016 },
    { "week", "weeks", Unit::Week, 604800 },
    { "day", "days", Unit::Day, 86400 },
    { "hour", "hours", Unit::Hour, 3600 },
    { "minute", "minutes", Unit::Minute, 60 },
    { "second", "seconds", Unit::Second, 1 },
};

const UnitRow* unitNamed(const QString& name)
{
    const auto word = name.toLower();
    const auto row = std::ranges::find_if(
        units, [&](const UnitRow& row) { return word == row.singular || word == row.plural; });
    return row == std::end(units) ? nullptr : row;
}

[[noreturn]] void failForUnit(const QString& name)
{
    throw AppError("Date", 1, "Unknown unit: " + name);
}

/// What a time beyond the calendar gives.
template <class T> T required(const std::optional<T>& value)
{
    if (!value)
        throw AppError("Date", 1, "The time is too far away");
    return *value;
}

double inCalendar(double time)
{
    return required(UserCalendar::canHold(time) ? std::optional(time) : std::nullopt);
}

/// A unit that has a beginning, which only one in the singular has.
std::optional<Unit> enclosingUnit(const QString& name)
{
    const auto* row = unitNamed(name);
    const bool encloses = row && row->unit != Unit::Second && name.toLower() == row->singular;
    return encloses ? std::optional(row->unit) : std::nullopt;
}

/// Answers from the first argument, or from this moment without one.
template <class Work> LuaHandler ofTime(Work work)
{
    return [work](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const bool hasPattern = arguments.text(1).has_value();
        const auto& given = hasPattern ? arguments.value(0) : arguments.valueUnlessFailed(0);
        const auto time = given.number();
        // A text such as "2026-12-25" would silently become today.
        if (!time && !given.isNull())
            throw AppError("Date", 1, "The timestamp must be a number");
        return work(inCalendar(time.value_or(UserCalendar::now())), arguments);
    };
}

LuaHandler field(Field field)
{
    return ofTime(
        [field](double time, const LuaArguments&) { return UserCalendar().field(time, field); });
}

LuaHandler nowAs(const QString& pattern)
{
    return [pattern](LuaPluginAPI&, const LuaArguments&) -> LuaResult {
        return UserCalendar().text(UserCalendar::now(), pattern);
    };
}

LuaResult now(LuaPluginAPI&, const LuaArguments&) { return UserCalendar::now(); }

LuaResult nowMs(LuaPluginAPI&, const LuaArguments&) { return UserCalendar::now() * 1000; }

/// The second argument. Patterns from other languages would give a wrong date in silence.
QString patternIn(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto pattern = arguments.text(1).value_or(fullPattern);
    // Behind a ' they may stand for themselves.
    static const QRegularExpression percent("^[^']*%[A-Za-z]");
    static const QRegularExpression yearOfWeek("^[^']*Y");
    if (pattern.contains(percent))
        throw AppError("Date", 1, "Date patterns have no %, as in “yyyy-MM-dd”: " + pattern);
    if (pattern.contains(yearOfWeek) && !pattern.contains('w'))
        api.noteOnce("app.date: “YYYY” is the year that the week belongs to. “yyyy” is the usual");
    return pattern;
}

LuaResult format(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto pattern = patternIn(api, arguments);
    return ofTime([&](double time, const LuaArguments&) {
        return UserCalendar().text(time, pattern);
    })(api, arguments);
}

QString iso(double time, const LuaArguments&)
{
    const auto text = QDateTime::fromSecsSinceEpoch(static_cast<qint64>(std::floor(time)), Qt::UTC)
                          .toString(Qt::ISODate);
    // The form has four digits for the year. Milliseconds taken for seconds need more.
    return required(text.isEmpty() ? std::nullopt : std::optional(text));
}

LuaResult parse(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [text] = arguments.all<QString>("Missing dateString argument");
    const auto pattern = patternIn(api, arguments);
    const auto time = UserCalendar().parse(text, pattern);
    return time
        ? LuaResult(*time)
        : LuaResult::failure("Failed to parse date '" + text + "' with pattern '" + pattern + "'");
}

/// Whole numbers that were calculated often aren't quite whole: in Lua 4.1 * 60 is less than 246.
double withoutRoundingError(double number)
{
    const double whole = std::round(number);
    return std::abs(number - whole) < 1e-6 ? whole : number;
}

LuaResult add(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto complaint = QStringLiteral("Missing timestamp, value or unit argument");
    const auto [time, number, unitName] = arguments.all<double, double, QString>(complaint);
    const auto count = Value(withoutRoundingError(number)).wholeNumber();
    if (!count)
        throw AppError("Date", 1, complaint + ": the value has a fraction");
    const auto* row = unitNamed(unitName);
    if (!row)
        failForUnit(unitName);
    return required(UserCalendar().adding(inCalendar(time), *count, row->unit));
}

LuaResult diff(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [first, second]
        = arguments.all<double, double>("Missing timestamp1 or timestamp2 argument");
    const auto* row = unitNamed(arguments.text(2).value_or("seconds"));
    return (second - first) / (row ? row->seconds : 1);
}

/// Calls the work with a time and the unit around it.
template <class Work> LuaHandler ofEnclosingUnit(Work work)
{
    return [work](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto [time, unitName]
            = arguments.all<double, QString>("Missing timestamp or unit argument");
        const auto unit = enclosingUnit(unitName);
        if (!unit)
            failForUnit(unitName);
        return work(inCalendar(time), *unit);
    };
}

double startOf(double time, Unit unit) { return UserCalendar().startOf(time, unit); }

double endOf(double time, Unit unit)
{
    const UserCalendar calendar;
    const auto next = required(calendar.adding(calendar.startOf(time, unit), 1, unit));
    // A day that begins at 1:00, since summer time skips its midnight, ends at the next one.
    const bool isClockTime = unit == Unit::Hour || unit == Unit::Minute;
    return (isClockTime ? next : calendar.startOf(next, Unit::Day)) - 0.001;
}

template <class Work> LuaHandler ofTwoTimes(Work work)
{
    return [work](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto first = arguments.number(0);
        const auto second = arguments.number(1);
        return first && second ? LuaResult(work(*first, *second, arguments))
                               : LuaResult::failure("Missing timestamp arguments");
    };
}

bool isSame(double first, double second, const LuaArguments& arguments)
{
    const auto unit = enclosingUnit(arguments.text(2).value_or("day"));
    if (!unit)
        return first == second;
    if (!UserCalendar::canHold(first) || !UserCalendar::canHold(second))
        return false;
    const UserCalendar calendar;
    return calendar.startOf(first, *unit) == calendar.startOf(second, *unit);
}

template <class Work> LuaHandler ofGivenTime(Work work)
{
    return [work](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto [time] = arguments.all<double>("Missing timestamp argument");
        return UserCalendar::canHold(time) && work(time);
    };
}

bool isToday(double time)
{
    const UserCalendar calendar;
    return calendar.startOf(time, Unit::Day) == calendar.startOf(UserCalendar::now(), Unit::Day);
}

LuaResult isLeapYear(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [year] = arguments.all<qint64>("Missing year argument");
    return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

}

const LuaAPIModule& dateModule()
{
    static const LuaAPIModule module {
        .path = "app.date",
        .functions = {
            { .name = "now", .handler = now },
            { .name = "nowMs", .handler = nowMs },
            { .name = "today", .handler = nowAs("yyyy-MM-dd") },
            { .name = "time", .handler = nowAs("HH:mm:ss") },
            { .name = "format", .handler = format },
            { .name = "parse", .handler = parse },
            { .name = "iso", .handler = ofTime(iso) },
            { .name = "year", .handler = field(Field::Year) },
            { .name = "month", .handler = field(Field::Month) },
            { .name = "day", .handler = field(Field::Day) },
            { .name = "hour", .handler = field(Field::Hour) },
            { .name = "minute", .handler = field(Field::Minute) },
            { .name = "second", .handler = field(Field::Second) },
            { .name = "weekday", .handler = field(Field::Weekday) },
            { .name = "dayOfYear", .handler = field(Field::DayOfYear) },
            { .name = "add", .handler = add },
            { .name = "diff", .handler = diff },
            { .name = "startOf", .handler = ofEnclosingUnit(startOf) },
            { .name = "endOf", .handler = ofEnclosingUnit(endOf) },
            { .name = "isBefore",
                .handler = ofTwoTimes([](double first, double second, const LuaArguments&) {
                    return first < second;
                }),
                .failureValue = false },
            { .name = "isAfter",
                .handler = ofTwoTimes([](double first, double second, const LuaArguments&) {
                    return first > second;
                }),
                .failureValue = false },
            { .name = "isSame", .handler = ofTwoTimes(isSame), .failureValue = false },
            { .name = "isToday", .handler = ofGivenTime(isToday), .failureValue = false },
            { .name = "isWeekend",
                .handler = ofGivenTime([](double time) { return UserCalendar().isWeekend(time); }),
                .failureValue = false },
            { .name = "isLeapYear", .handler = isLeapYear, .failureValue = false },
        },
    };
    return module;
}
