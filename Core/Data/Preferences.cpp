/*
 * Turns preference values into the texts that PreferencesManager keeps, and back. Where reading
 * answers nothing, Preference::value takes the standard.
 */
#include "Core/Data/Preferences.h"

#include <QStringList>

namespace {

// The index is the number of the enumerator, so the order must stay that of SystemMenuPosition:
// "bottom" is at 2, as Bottom is.
const QStringList positionNames { "none", "top", "bottom" };

}

template <> QString Preference<bool>::stored(const bool& value) { return value ? "1" : "0"; }

template <> std::optional<bool> Preference<bool>::read(const QString& text)
{
    // Any other text is false rather than nothing, so the standard holds only when getString finds
    // no text.
    return text == "1" || text.compare("true", Qt::CaseInsensitive) == 0;
}

template <> QString Preference<QString>::stored(const QString& value) { return value; }

template <> std::optional<QString> Preference<QString>::read(const QString& text) { return text; }

template <> QString Preference<LogLevel>::stored(const LogLevel& level)
{
    return QString::number(int(level));
}

template <> std::optional<LogLevel> Preference<LogLevel>::read(const QString& text)
{
    bool isNumber = false;
    const int number = text.toInt(&isNumber);
    // Checked before the cast: "5" is Everything, while "6", "-1" and "high" give the standard.
    const bool isLevel = isNumber && number >= 0 && number <= int(LogLevel::Everything);
    return isLevel ? std::optional(LogLevel(number)) : std::nullopt;
}

template <> QString Preference<SystemMenuPosition>::stored(const SystemMenuPosition& position)
{
    return positionNames[int(position)];
}

template <>
std::optional<SystemMenuPosition> Preference<SystemMenuPosition>::read(const QString& text)
{
    const auto position = positionNames.indexOf(text);
    return position < 0 ? std::nullopt : std::optional(SystemMenuPosition(position));
}
