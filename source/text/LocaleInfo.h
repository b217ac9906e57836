// The words and formats that dates and times are written with. They are English and fixed; only the names of
// the time zone come from the system.
#pragma once
#include "text/strings/JQSubString.h"

struct LocaleRecord;

enum LocaleFormat : uint32_t {
    kLocaleTimeSeparator = 0,
    kLocaleDateTime = 2,
    kLocaleTime = 3,
    kLocaleShortDate = 4,
    kLocaleAbbreviatedDate = 5,
    kLocaleLongDate = 6,
    kLocaleFormats = 7,
};
enum LocaleZone : uint32_t { kStandardZone = 0, kDaylightZone = 1, kUTCZone = 2, kLocaleZones = 3 };

// The time manager makes the record at start-up and releases it at the end; in between it is only read, so any
// thread may. An out is a handle variable and may hold null; an empty text leaves it null.
// Results are 0, kArgErr for a bad argument, or kMemErr.

class LocaleTime {
public:
    LocaleTime() = default;
    ~LocaleTime() { Release(); }
    LocaleTime(const LocaleTime&) = delete;
    LocaleTime& operator=(const LocaleTime&) = delete;

    MgErr Create();               // kMemErr; an existing record stays
    int32_t LoadTimeZoneNames();  // 1: the system has a name for its zone
    void Release();

    [[nodiscard]] MgErr GetFormat(LocaleFormat localeFormat, LStrHandle* out) const;  // kArgErr also for an empty one
    [[nodiscard]] MgErr GetDayName(int32_t dayIndex, LStrHandle* out) const;  // 0 is Sunday
    [[nodiscard]] MgErr GetShortDayName(int32_t dayIndex, LStrHandle* out) const;
    [[nodiscard]] MgErr GetMonthName(int32_t monthIndex, LStrHandle* out) const;  // 0 is January
    [[nodiscard]] MgErr GetShortMonthName(int32_t monthIndex, LStrHandle* out) const;
    // 0 is AM, 1 PM. The alternative texts, which are empty, stand beside an hour from 0 to 23.
    [[nodiscard]] MgErr GetAMPM(LStrHandle* out, int32_t index, bool alternative) const;  // index: 0 is AM, 1 PM
    [[nodiscard]] MgErr GetZoneName(LStrHandle* out, LocaleZone zone) const;
    // The offset of local time from GMT in seconds. It isn't known on this target, so the result is kArgErr.
    [[nodiscard]] MgErr GetGMTDelta(bool daylightSaving, int32_t* seconds, OrNull<int32_t*> state);

    // The index of the name at the cursor, which moves behind it; -1: none. The case of letters doesn't matter.
    int32_t ParseDayName(const uint8_t** cursor, const uint8_t* end) const;
    int32_t ParseShortDayName(const uint8_t** cursor, const uint8_t* end) const;
    int32_t ParseMonthName(const uint8_t** cursor, const uint8_t* end) const;
    int32_t ParseShortMonthName(const uint8_t** cursor, const uint8_t* end) const;
    int32_t ParseAMPM(const uint8_t** cursor, const uint8_t* end, bool alternative) const;

private:
    LocaleRecord* m_record = nullptr;
};

LocaleTime& GetLocaleInstance();

// What this target doesn't have: it knows no order of texts but that an empty one comes first, and sets
// kNotSupportedErr for two others. An error that is already set stays, and the result is 0.
int32_t CompareStringLocaleAware(OrNull<LStrHandle*> a, OrNull<LStrHandle*> b, int32_t* errorInOut);
[[nodiscard]] MgErr ConvertSystemStringToUTF8(LStrHandle from, LStrHandle* to);  // kNotSupportedErr
[[nodiscard]] MgErr ConvertUTF8StringToSystem(LStrHandle from, LStrHandle* to);  // kNotSupportedErr
