/*
 * Formats, parses and calculates dates with a single ICU calendar, which carries the user's locale
 * and the system's time zone. Times come in as seconds and are turned into whole milliseconds for
 * ICU. Methods that read fields or move dates first set the calendar to their time, so they need
 * no order of calls; but even const ones change it, and one object can't serve two threads at
 * once. Each formatting or parsing call opens a format of its own and gives it this calendar.
 */
#include "Platform/Base/Values/UserCalendar.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/IcuText.h"
#include "Platform/Base/Values/SystemTimeZone.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <QLocale>
#include <unicode/calendar.h>
#include <unicode/ucal.h>
#include <unicode/udat.h>

namespace {

/// Milliseconds that a calendar adds as they are, whatever summer time does.
double fixedLength(UserCalendar::Unit unit)
{
    // A length of 0 sends the unit through ICU's calendar instead. Days belong there, because one
    // may last 23 or 25 hours.
    switch (unit) {
    case UserCalendar::Unit::Hour: return 3'600'000;
    case UserCalendar::Unit::Minute: return 60'000;
    case UserCalendar::Unit::Second: return 1000;
    default: return 0;
    }
}

UCalendarDateFields icuField(UserCalendar::Unit unit)
{
    switch (unit) {
    case UserCalendar::Unit::Year: return UCAL_YEAR;
    case UserCalendar::Unit::Month: return UCAL_MONTH;
    case UserCalendar::Unit::Week: return UCAL_WEEK_OF_YEAR;
    // Only days are left for this: callers deal with the units of fixed length before they ask for
    // a field.
    default: return UCAL_DATE;
    }
}

UCalendarDateFields icuField(UserCalendar::Field field)
{
    using Field = UserCalendar::Field;
    switch (field) {
    case Field::Year: return UCAL_YEAR;
    case Field::Month: return UCAL_MONTH;
    case Field::Day: return UCAL_DATE;
    case Field::Hour: return UCAL_HOUR_OF_DAY;
    case Field::Minute: return UCAL_MINUTE;
    case Field::Second: return UCAL_SECOND;
    case Field::Weekday: return UCAL_DAY_OF_WEEK;
    case Field::DayOfYear: return UCAL_DAY_OF_YEAR;
    }
    Q_UNREACHABLE();
}

/// Nothing for the 30th of February. Clocks that nobody has put forward, such as those of cameras,
/// show times that summer time skips: 2:30 is 3:30 then.
std::optional<double> existingTime(void** calendar)
{
    // Universal time skips none.
    const std::unique_ptr<icu::Calendar> universal(
        reinterpret_cast<icu::Calendar*>(calendar)->clone());
    // A calendar that isn't lenient refuses impossible fields when it computes the time, so
    // getTime is called for its status alone. The clone has to be made before the original
    // computes its own time, as the fields are checked only while no time is known.
    universal->setTimeZone(*icu::TimeZone::getGMT());
    universal->setLenient(false);
    UErrorCode status = U_ZERO_ERROR;
    universal->getTime(status);
    // The original is lenient and in the user's zone, so it moves a skipped time forward. After a
    // refusal above, this call does nothing and the status leads to an empty result.
    const double time = ucal_getMillis(calendar, &status) / 1000;
    return U_SUCCESS(status) ? std::optional(time) : std::nullopt;
}

// Rounds down, also before 1970: -0.0004 seconds become -1 and not 0, the millisecond in which the
// time lies.
double inMilliseconds(double time) { return std::floor(time * 1000); }

struct CloseFormat {
    void operator()(UDateFormat* format) const { udat_close(format); }
};
using Format = std::unique_ptr<UDateFormat, CloseFormat>;

Format openFormat(const QByteArray& locale, void** calendar, UDateFormatStyle time,
    UDateFormatStyle date, const QString& pattern = {})
{
    UErrorCode status = U_ZERO_ERROR;
    Format format(udat_open(time, date, locale.constData(), nullptr, 0, icuCharacters(pattern),
        icuLength(pattern), &status));
    // It brings the time zone.
    udat_setCalendar(format.get(), calendar);
    return format;
}

QString written(const Format& format, double time)
{
    return icuText([&](UChar* buffer, int32_t size, UErrorCode* status) {
        // The simpler function keeps quiet about letters that it doesn't know.
        return udat_formatForFields(
            format.get(), inMilliseconds(time), buffer, size, nullptr, status);
    });
}

/// The program's language, and the region whose formats the user has chosen for dates.
QString languageAndRegion()
{
    const QLocale program;
    if (program.language() == QLocale::C)
        return "en_US";
    // LC_ALL overrides LC_TIME, which therefore counts only while LC_ALL is empty. Only its region
    // is used: a program in German with LC_TIME=en_GB gets "de_Latn_GB", German words in British
    // order.
    const QLocale formats(
        qEnvironmentVariableIsEmpty("LC_ALL") ? qEnvironmentVariable("LC_TIME") : QString());
    if (formats.language() == QLocale::C || formats.territory() == program.territory())
        return program.name();
    // Without its script, Chinese would be traditional in most countries.
    return QStringList { QLocale::languageToCode(program.language()),
        QLocale::scriptToCode(program.script()), QLocale::territoryToCode(formats.territory()) }
        .join('_');
}

}

void UserCalendar::Close::operator()(void** calendar) const { ucal_close(calendar); }

UserCalendar::UserCalendar()
    // The library would write 2569 in Thailand, and other digits in Egypt. The desktop doesn't, nor
    // do the files and servers that plugins read.
    : m_locale(languageAndRegion().toLatin1() + "@calendar=gregorian;numbers=latn")
{
    UErrorCode status = U_ZERO_ERROR;
    // Opened with ICU's default zone, which is replaced at once. The calendar then owns the new
    // zone and deletes it.
    m_calendar.reset(ucal_open(nullptr, 0, m_locale.constData(), UCAL_DEFAULT, &status));
    // The functions in C take objects of the classes in C++.
    reinterpret_cast<icu::Calendar*>(m_calendar.get())->adoptTimeZone(new SystemTimeZone);
    // Where midnight comes twice, the day begins with the first one.
    ucal_setAttribute(m_calendar.get(), UCAL_REPEATED_WALL_TIME, UCAL_WALLTIME_FIRST);
}

double UserCalendar::now()
{
    const auto sinceEpoch = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration<double>(sinceEpoch).count();
}

// 100 million days of 86,400 seconds on either side of 1970. NaN fails the comparison, so it can't
// be held either.
bool UserCalendar::canHold(double time) { return std::abs(time) <= 8.64e12; }

QString UserCalendar::text(double time, const QString& pattern) const
{
    const auto text = written(
        openFormat(m_locale, m_calendar.get(), UDAT_PATTERN, UDAT_PATTERN, pattern), time);
    // A null text means that ICU refused the pattern.
    if (text.isNull())
        throw AppError("UserCalendar", 1,
            "Letters that mean themselves need ' around them in the date pattern: " + pattern);
    return text;
}

QString UserCalendar::text(double time, Precision precision) const
{
    // The short style leaves out the seconds, the medium one has them. The date is medium in both
    // cases.
    const auto style = precision == Precision::Minutes ? UDAT_SHORT : UDAT_MEDIUM;
    return written(openFormat(m_locale, m_calendar.get(), style, UDAT_MEDIUM), time);
}

std::optional<double> UserCalendar::parse(const QString& text, const QString& pattern) const
{
    const auto time = parse(text, pattern, m_locale);
    // Britain has "Sept" and Australia "July", while most programs write "Sep" and "Jul".
    return time || !m_locale.startsWith("en_") ? time : parse(text, pattern, "en_US");
}

std::optional<double> UserCalendar::parse(
    const QString& text, const QString& pattern, const QByteArray& locale) const
{
    const auto format = openFormat(locale, m_calendar.get(), UDAT_PATTERN, UDAT_PATTERN, pattern);
    // Strictness takes both steps: the lenient switch, and the single tolerances below for spaces,
    // numbers in place of names, incomplete literals and other patterns.
    udat_setLenient(format.get(), false);
    UErrorCode status = U_ZERO_ERROR;
    for (const auto tolerance : { UDAT_PARSE_ALLOW_WHITESPACE, UDAT_PARSE_ALLOW_NUMERIC,
             UDAT_PARSE_PARTIAL_LITERAL_MATCH, UDAT_PARSE_MULTIPLE_PATTERNS_FOR_MATCH })
        udat_setBooleanAttribute(format.get(), tolerance, false, &status);

    auto* calendar = m_calendar.get();
    // The calendar still has the time of the last question, so its fields are emptied, which also
    // makes the time of day midnight. The date set next stands in for what the pattern doesn't
    // name: "14:30" by "HH:mm" is half past two on 1 January 2000.
    ucal_clear(calendar);
    ucal_setDate(calendar, 2000, UCAL_JANUARY, 1, &status);
    int32_t position = 0;
    udat_parseCalendar(
        format.get(), calendar, icuCharacters(text), icuLength(text), &position, &status);
    // Parsing stops quietly where the pattern ends, so the whole text has to be used up:
    // "2026-03-04x" by "yyyy-MM-dd" ends at 10 of 11 and is refused.
    if (U_FAILURE(status) || position != icuLength(text))
        return std::nullopt;
    const auto time = existingTime(calendar);
    // Of "25.12.26" the library would make a day in the year 26.
    if (time && pattern.contains("yyyy")) {
        // Year 26 is accepted only if the text has "0026". Asking for the field moves the shared
        // calendar, which does no harm now that its time has been read.
        const int year = field(*time, Field::Year);
        if (year < 1000 && !text.contains(QString::number(year).rightJustified(4, '0')))
            return std::nullopt;
    }
    return time;
}

int UserCalendar::field(double time, Field field) const
{
    UErrorCode status = U_ZERO_ERROR;
    ucal_setMillis(m_calendar.get(), inMilliseconds(time), &status);
    const int value = ucal_get(m_calendar.get(), icuField(field), &status);
    // ICU counts months from 0, so March comes as 2; its weekdays already start with 1 for Sunday.
    return field == Field::Month ? value + 1 : value;
}

bool UserCalendar::isWeekend(double time) const
{
    UErrorCode status = U_ZERO_ERROR;
    // Which days these are depends on the region in the calendar's locale.
    return ucal_isWeekend(m_calendar.get(), inMilliseconds(time), &status);
}

std::optional<double> UserCalendar::adding(double time, qint64 count, Unit unit) const
{
    auto result = time;
    if (const double length = fixedLength(unit); length > 0) {
        // Real time passes here, while a day keeps the time on the wall. From noon in Berlin, the
        // day before clocks go forward, 24 hours lead to 13:00, but one day leads to noon, 23
        // hours later.
        result += length / 1000 * double(count);
    } else {
        // ICU counts in 32 bits, and a larger number would wrap around in the cast below.
        if (count != static_cast<int32_t>(count))
            return std::nullopt;
        UErrorCode status = U_ZERO_ERROR;
        ucal_setMillis(m_calendar.get(), inMilliseconds(time), &status);
        // A day that the new month lacks becomes its last one: 31 January plus a month is 28 or 29
        // February.
        ucal_add(m_calendar.get(), icuField(unit), static_cast<int32_t>(count), &status);
        const double moved = ucal_getMillis(m_calendar.get(), &status);
        if (U_FAILURE(status))
            return std::nullopt;
        // The calendar drops what is shorter than a millisecond.
        result = moved / 1000 + (time - inMilliseconds(time) / 1000);
    }
    return canHold(result) ? std::optional(result) : std::nullopt;
}

double UserCalendar::startOf(double time, Unit unit) const
{
    auto* calendar = m_calendar.get();
    UErrorCode status = U_ZERO_ERROR;
    ucal_setMillis(calendar, inMilliseconds(time), &status);
    if (const double length = fixedLength(unit); length > 0) {
        // By the clock on the wall, which isn't a whole hour off everywhere.
        const double offset = ucal_get(calendar, UCAL_ZONE_OFFSET, &status)
            + ucal_get(calendar, UCAL_DST_OFFSET, &status);
        // Shifts to local time, rounds down and shifts back. In India, 5:30 ahead, 4:40 UTC is
        // 16,800 seconds; plus 19,800 that makes 36,600, rounded down to 36,000, and less 19,800
        // it is 16,200: 4:30 UTC, or 10:00 there.
        return (std::floor((time * 1000 + offset) / length) * length - offset) / 1000;
    }
    if (unit == Unit::Week) {
        const int day = ucal_get(calendar, UCAL_DAY_OF_WEEK, &status);
        const int firstDay = ucal_getAttribute(calendar, UCAL_FIRST_DAY_OF_WEEK);
        // Goes back to the first day of the week, which depends on the region. With Monday (2) as
        // the first, a Sunday (1) goes back (1 - 2 + 7) % 7 = 6 days. This may lead into another
        // month or year, so those are read afterwards.
        ucal_add(calendar, UCAL_DATE, -((day - firstDay + 7) % 7), &status);
    }
    // The extended year runs on through 0 and below, so years before our era survive without the
    // era, which is cleared with the rest. All the parts have to be read before that.
    const int year = ucal_get(calendar, UCAL_EXTENDED_YEAR, &status);
    const int month = unit == Unit::Year ? 0 : ucal_get(calendar, UCAL_MONTH, &status);
    const bool hasDay = unit == Unit::Day || unit == Unit::Week;
    const int day = hasDay ? ucal_get(calendar, UCAL_DATE, &status) : 1;
    // Drops the time of day, so that the date set below begins at midnight. Where summer time
    // skips midnight, the lenient calendar moves on to the time after the gap.
    ucal_clear(calendar);
    ucal_set(calendar, UCAL_EXTENDED_YEAR, year);
    ucal_set(calendar, UCAL_MONTH, month);
    ucal_set(calendar, UCAL_DATE, day);
    return ucal_getMillis(calendar, &status) / 1000;
}
