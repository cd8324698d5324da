#include "Platform/Base/DateText.h"

#include "Platform/Base/Values/IcuText.h"

#include <QLocale>
#include <QTimeZone>
#include <unicode/udat.h>

namespace {

QString dateText(const QDateTime& date, UDateFormatStyle timeStyle)
{
    const auto locale = QLocale().name().toLatin1();
    // ICU by itself would keep to the zone in which the program was started.
    const auto zone = QString::fromLatin1(QTimeZone::systemTimeZoneId());
    UErrorCode status = U_ZERO_ERROR;
    auto* format = udat_open(timeStyle, UDAT_MEDIUM, locale.constData(), icuCharacters(zone),
        icuLength(zone), nullptr, 0, &status);
    const auto text = icuText([&](UChar* buffer, int32_t size, UErrorCode* status) {
        return udat_format(format, UDate(date.toMSecsSinceEpoch()), buffer, size, nullptr, status);
    });
    udat_close(format);
    return text.isNull() ? QLocale().toString(date, QLocale::ShortFormat) : text;
}

}

QString dateText(const QDateTime& date) { return dateText(date, UDAT_SHORT); }

QString exactDateText(const QDateTime& date) { return dateText(date, UDAT_MEDIUM); }
