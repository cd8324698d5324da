#pragma once

#include <memory>
#include <optional>
#include <QString>

/// Dates as the user counts them: with the language, the formats, the calendar and the time zone
/// that are set when the object is made. A time is in seconds since 1970, and must be one that a
/// calendar can hold.
class UserCalendar {
public:
    enum class Unit { Year, Month, Week, Day, Hour, Minute, Second };
    enum class Field { Year, Month, Day, Hour, Minute, Second, Weekday, DayOfYear };
    enum class Precision { Minutes, Seconds };

    UserCalendar();

    static double now();
    static bool canHold(double time);

    /// By the patterns of Unicode, such as "yyyy-MM-dd". Throws for letters that these don't know.
    QString text(double time, const QString& pattern) const;
    /// Date and time in the words of the language: "Mar 4, 2026, 5:05 PM".
    QString text(double time, Precision precision) const;
    /// Strict. What the pattern doesn't name comes from the beginning of the year 2000.
    std::optional<double> parse(const QString& text, const QString& pattern) const;

    /// Months and weekdays count from 1, weekdays from Sunday.
    int field(double time, Field field) const;
    bool isWeekend(double time) const;

    /// Nothing when the result is out of reach.
    std::optional<double> adding(double time, qint64 count, Unit unit) const;
    /// Of the year, month, week, day, hour or minute.
    double startOf(double time, Unit unit) const;

private:
    struct Close {
        void operator()(void** calendar) const;
    };

    std::optional<double> parse(
        const QString& text, const QString& pattern, const QByteArray& locale) const;

    QByteArray m_locale;
    /// ICU's calendar. It carries the time of the last question.
    std::unique_ptr<void*, Close> m_calendar;
};
