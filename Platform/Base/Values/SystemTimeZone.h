#pragma once

#include <memory>
#include <unicode/simpletz.h>

/// The user's time zone for ICU, by the rules of the system: governments change them every year,
/// and those that come with ICU stay as they are. These still tell what summer time is and how the
/// zone is called.
class SystemTimeZone : public icu::SimpleTimeZone {
public:
    SystemTimeZone();
    SystemTimeZone* clone() const override;

    using SimpleTimeZone::getOffset;
    void getOffset(UDate time, UBool isLocal, int32_t& standard, int32_t& summer,
        UErrorCode& status) const override;
    void getOffsetFromLocal(UDate time, UTimeZoneLocalOption whenSkipped,
        UTimeZoneLocalOption whenRepeated, int32_t& standard, int32_t& summer,
        UErrorCode& status) const override;
    UBool inDaylightTime(UDate time, UErrorCode& status) const override;
    UBool getNextTransition(
        UDate time, UBool isIncluded, icu::TimeZoneTransition& transition) const override;
    UBool getPreviousTransition(
        UDate time, UBool isIncluded, icu::TimeZoneTransition& transition) const override;

private:
    std::shared_ptr<const icu::BasicTimeZone> m_ownRules;
};
