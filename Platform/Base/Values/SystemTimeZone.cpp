#include "Platform/Base/Values/SystemTimeZone.h"

#include "Platform/Base/Values/IcuText.h"

#include <QDateTime>

namespace {

/// ICU counts in milliseconds.
constexpr int32_t second = 1000;

icu::UnicodeString nameOf(const QTimeZone& zone)
{
    const auto name = QString::fromLatin1(zone.id());
    return { icuCharacters(name), icuLength(name) };
}

}

SystemTimeZone::SystemTimeZone(const QTimeZone& zone)
    : SimpleTimeZone(0, nameOf(zone))
    , m_zone(zone)
    , m_ownRules(dynamic_cast<icu::BasicTimeZone*>(createTimeZone(nameOf(zone))))
{
}

SystemTimeZone* SystemTimeZone::clone() const { return new SystemTimeZone(*this); }

QTimeZone::OffsetData SystemTimeZone::offsets(UDate time) const
{
    const auto date = QDateTime::fromMSecsSinceEpoch(qint64(time), Qt::UTC);
    if (m_zone.isValid())
        return m_zone.offsetData(date);
    // TZ may name a file instead, which only the C library reads.
    const int offset = date.toLocalTime().offsetFromUtc();
    return { .offsetFromUtc = offset, .standardTimeOffset = offset, .daylightTimeOffset = 0 };
}

void SystemTimeZone::getOffset(
    UDate time, UBool isLocal, int32_t& standard, int32_t& summer, UErrorCode& status) const
{
    if (isLocal)
        return getOffsetFromLocal(
            time, UCAL_TZ_LOCAL_FORMER, UCAL_TZ_LOCAL_LATTER, standard, summer, status);
    m_ownRules->getOffset(time, false, standard, summer, status);
    const auto right = offsets(time);
    if (standard + summer != right.offsetFromUtc * second) {
        standard = right.standardTimeOffset * second;
        summer = right.daylightTimeOffset * second;
    }
}

void SystemTimeZone::getOffsetFromLocal(UDate time, UTimeZoneLocalOption whenSkipped,
    UTimeZoneLocalOption whenRepeated, int32_t& standard, int32_t& summer, UErrorCode&) const
{
    // The clock may be changed in between.
    constexpr UDate day = 24 * 60 * 60 * second;
    const auto former = offsets(time - day).offsetFromUtc * second;
    const auto latter = offsets(time + day).offsetFromUtc * second;
    const auto holds
        = [&](int32_t offset) { return offsets(time - offset).offsetFromUtc * second == offset; };
    const bool holdsFormer = holds(former);
    const bool holdsLatter = holds(latter);
    const auto option = holdsFormer ? whenRepeated : whenSkipped;
    const bool isFormer = holdsFormer == holdsLatter ? option == UCAL_TZ_LOCAL_FORMER : holdsFormer;
    standard = isFormer ? former : latter;
    summer = 0;
}

UBool SystemTimeZone::inDaylightTime(UDate time, UErrorCode& status) const
{
    int32_t standard = 0;
    int32_t summer = 0;
    getOffset(time, false, standard, summer, status);
    return summer != 0;
}

UBool SystemTimeZone::getNextTransition(
    UDate time, UBool isIncluded, icu::TimeZoneTransition& transition) const
{
    return m_ownRules->getNextTransition(time, isIncluded, transition);
}

UBool SystemTimeZone::getPreviousTransition(
    UDate time, UBool isIncluded, icu::TimeZoneTransition& transition) const
{
    return m_ownRules->getPreviousTransition(time, isIncluded, transition);
}
