#include "Platform/Base/DateText.h"

#include <array>
#include <QLocale>
#include <unicode/udat.h>

QString dateText(const QDateTime& date)
{
    const auto locale = QLocale().name().toLatin1();
    UErrorCode status = U_ZERO_ERROR;
    auto* format
        = udat_open(UDAT_SHORT, UDAT_MEDIUM, locale.constData(), nullptr, -1, nullptr, 0, &status);
    std::array<char16_t, 128> text;
    const auto length = udat_format(format, UDate(date.toMSecsSinceEpoch()), text.data(),
        int32_t(text.size()), nullptr, &status);
    udat_close(format);
    return U_SUCCESS(status) ? QString::fromUtf16(text.data(), length)
                             : QLocale().toString(date, QLocale::ShortFormat);
}
