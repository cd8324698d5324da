/*
 * Gives ICU the offsets of the system's time zone. For an instant, ICU's own rules split the
 * offset into standard and summer time, and that split is kept only if its sum is what the system
 * says. Times on the wall are resolved from the system's offsets alone, while transitions come
 * from ICU's rules. Clones share these rules, which stay constant.
 */
#include "Platform/Base/Values/SystemTimeZone.h"

#include "Platform/Base/Values/IcuText.h"

#include <QDateTime>
#include <QTimeZone>

namespace {

/// ICU counts in milliseconds.
constexpr int32_t second = 1000;

icu::UnicodeString systemName()
{
    const auto name = QString::fromLatin1(QTimeZone::systemTimeZoneId());
    return { icuCharacters(name), icuLength(name) };
}

/// As the C library has it, which alone reads all that TZ may hold: files, too, and "UTC-8" for the
/// time in China.
int32_t offsetAt(UDate time)
{
    return QDateTime::fromMSecsSinceEpoch(qint64(time)).offsetFromUtc() * second;
}

}

SystemTimeZone::SystemTimeZone()
    : SimpleTimeZone(0, systemName())
    , m_ownRules(dynamic_cast<icu::BasicTimeZone*>(createTimeZone(systemName())))
{
}

SystemTimeZone* SystemTimeZone::clone() const { return new SystemTimeZone(*this); }

void SystemTimeZone::getOffset(
    UDate time, UBool isLocal, int32_t& standard, int32_t& summer, UErrorCode& status) const
{
    if (isLocal)
        return getOffsetFromLocal(
            time, UCAL_TZ_LOCAL_FORMER, UCAL_TZ_LOCAL_LATTER, standard, summer, status);
    m_ownRules->getOffset(time, false, standard, summer, status);
    const auto right = offsetAt(time);
    if (standard + summer != right) {
        // The system's offset comes without a split, so all of it counts as standard. If ICU has
        // one hour plus one of summer time and the system just one, the result is 3,600,000 and 0,
        // and inDaylightTime says no.
        standard = right;
        summer = 0;
    }
}

void SystemTimeZone::getOffsetFromLocal(UDate time, UTimeZoneLocalOption whenSkipped,
    UTimeZoneLocalOption whenRepeated, int32_t& standard, int32_t& summer, UErrorCode&) const
{
    // The clock may be changed in between.
    constexpr UDate day = 24 * 60 * 60 * second;
    const auto former = offsetAt(time - day);
    const auto latter = offsetAt(time + day);
    // An offset holds if the instant that it leads to has the same one. In Berlin, 2:30 in the
    // night when clocks go forward fits neither +1 nor +2 hours, so it is skipped; when they go
    // back it fits both, so it is repeated.
    const auto holds = [&](int32_t offset) { return offsetAt(time - offset) == offset; };
    const bool holdsFormer = holds(former);
    const bool holdsLatter = holds(latter);
    const auto option = holdsFormer ? whenRepeated : whenSkipped;
    // If just one offset holds, it wins. Otherwise the option decides, and whatever isn't FORMER
    // means the latter.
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
