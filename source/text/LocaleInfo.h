// The words and formats for writing dates and times. They are always English; only the time zone's
// names come from the system.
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

// The time manager creates the record at start-up and releases it at the end. In between it is only
// read, so any thread may call the functions that read. An output `out` is a handle variable, which
// may hold null; an empty text leaves it null. The functions return 0, kArgErr for a bad argument,
// or kMemErr.

class LocaleTime {
public:
    LocaleTime() = default;
    ~LocaleTime() { Release(); }
    LocaleTime(const LocaleTime&) = delete;
    LocaleTime& operator=(const LocaleTime&) = delete;

    MgErr Create();               // keeps an existing record; returns kMemErr if memory is exhausted
    int32_t LoadTimeZoneNames();  // returns 1 if the system has a name for its time zone
    void Release();

    [[nodiscard]] MgErr GetFormat(LocaleFormat localeFormat, LStrHandle* out) const;  // also returns kArgErr if the format is empty
    [[nodiscard]] MgErr GetDayName(int32_t dayIndex, LStrHandle* out) const;          // 0 is Sunday
    [[nodiscard]] MgErr GetShortDayName(int32_t dayIndex, LStrHandle* out) const;
    [[nodiscard]] MgErr GetMonthName(int32_t monthIndex, LStrHandle* out) const;  // 0 is January
    [[nodiscard]] MgErr GetShortMonthName(int32_t monthIndex, LStrHandle* out) const;
    // Stores the text for AM (index 0) or PM (index 1). The alternative texts are for use with
    // hours from 0 to 23, and are empty.
    [[nodiscard]] MgErr GetAMPM(LStrHandle* out, int32_t index, bool alternative) const;
    [[nodiscard]] MgErr GetZoneName(LStrHandle* out, LocaleZone zone) const;
    // The difference between local time and GMT in seconds. This target doesn't know it, so the
    // function always returns kArgErr.
    [[nodiscard]] MgErr GetGMTDelta(bool daylightSaving, int32_t* seconds, OrNull<int32_t*> state);

    // These functions return the index of the name at the cursor and move the cursor behind it, or
    // return -1 if there is none. They ignore the case of letters.
    int32_t ParseDayName(const uint8_t** cursor, const uint8_t* end) const;
    int32_t ParseShortDayName(const uint8_t** cursor, const uint8_t* end) const;
    int32_t ParseMonthName(const uint8_t** cursor, const uint8_t* end) const;
    int32_t ParseShortMonthName(const uint8_t** cursor, const uint8_t* end) const;
    int32_t ParseAMPM(const uint8_t** cursor, const uint8_t* end, bool alternative) const;

private:
    LocaleRecord* m_record = nullptr;
};

LocaleTime& GetLocaleInstance();

// Functions that this target doesn't support. CompareStringLocaleAware only knows that an empty
// text comes first. For two other texts it sets *errorInOut to kNotSupportedErr, unless an error is
// set already, and returns 0.
int32_t CompareStringLocaleAware(OrNull<LStrHandle*> a, OrNull<LStrHandle*> b, int32_t* errorInOut);
[[nodiscard]] MgErr ConvertSystemStringToUTF8(LStrHandle from, LStrHandle* to);  // returns kNotSupportedErr
[[nodiscard]] MgErr ConvertUTF8StringToSystem(LStrHandle from, LStrHandle* to);  // returns kNotSupportedErr
