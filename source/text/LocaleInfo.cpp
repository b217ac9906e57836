/*
 * Keeps the words and formats for dates and times in one record and serves them by copying them
 * out or by matching them against input. All texts lie in a single array, where a group's first
 * index plus a position selects one, so getters and parsers share the same few helpers. The record
 * must exist before the texts are of use: without it the getters that copy texts report kMemErr
 * and the parsers find nothing. Creating and releasing it takes no lock, so neither may overlap
 * with other calls.
 */
#include "text/LocaleInfo.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/TextScan.h"
#include "text/times/TimeManager.h"
#include <new>

// Indices in LocaleRecord::texts at which the groups of texts begin
constexpr uint32_t kDayNames = 0, kShortDayNames = 7, kMonthNames = 14, kShortMonthNames = 26;
constexpr uint32_t kAMPM = 38;  // two pairs: the usual one and the alternative one
// The groups follow each other without gaps: zones take 42 to 44, formats 45 to 51, and the array
// has 52 slots. A new text within a group moves all groups behind it, so their first indices must
// follow.
constexpr uint32_t kZoneNames = 42, kFormats = kZoneNames + kLocaleZones, kTexts = kFormats + kLocaleFormats;
// Zero is a real difference, that of GMT itself, so an unknown one needs a value outside the
// possible range.
constexpr int32_t kUnsetDelta = INT32_MIN;

struct LocaleRecord {
    ~LocaleRecord();
    MgErr SetDefaults();
    MgErr SetNames(const char* const* names, uint32_t count, uint32_t full, uint32_t abbreviated);

    LStrHandle texts[kTexts] = {};
    int32_t gmtDelta[2] = {kUnsetDelta, kUnsetDelta};  // in standard time and in daylight-saving time
    int32_t daylightState = -1;
};

// The record owns its texts. Getters hand out copies, so a caller's text outlives the record.
LocaleRecord::~LocaleRecord()
{
    for (LStrHandle text : texts)
        DSDisposeHandle(text);
}

// The abbreviation is the first 3 bytes of the name, so "Wednesday" gives "Wed". Names must have
// at least 3 bytes, as "May" just does. After an error the texts stored so far stay in the record
// for its destructor.
MgErr LocaleRecord::SetNames(const char* const* names, uint32_t count, uint32_t full, uint32_t abbreviated)
{
    MgErr err = kNoErr;
    for (uint32_t i = 0; i < count && !err; ++i) {
        err = CToLHStr(names[i], &texts[full + i]);
        if (!err)
            err = LStrFromPtr(&texts[abbreviated + i], 3, names[i]);
    }
    return err;
}

// Slots without a default stay null and count as empty: the alternative AM/PM pair, the standard
// and daylight zone names, and format 1.
MgErr LocaleRecord::SetDefaults()
{
    static constexpr const char* days[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                           "Thursday", "Friday", "Saturday"};
    static constexpr const char* months[] = {"January", "February", "March",     "April",   "May",      "June",
                                             "July",    "August",   "September", "October", "November", "December"};
    static constexpr struct {
        uint32_t index;
        const char* text;
    } others[] = {
        {kAMPM, "AM"},
        {kAMPM + 1, "PM"},
        {kZoneNames + kUTCZone, "UTC"},
        {kFormats + kLocaleTimeSeparator, ":"},
        {kFormats + kLocaleDateTime, "%H:%M:%S %m/%d/%Y"},
        {kFormats + kLocaleTime, "%H:%M:%S"},
        {kFormats + kLocaleShortDate, "%m/%d/%Y"},
        {kFormats + kLocaleAbbreviatedDate, "%a, %b %d, %Y"},
        {kFormats + kLocaleLongDate, "%A, %B %d, %Y"},
    };
    MgErr err = SetNames(days, std::size(days), kDayNames, kShortDayNames);
    if (!err)
        err = SetNames(months, std::size(months), kMonthNames, kShortMonthNames);
    for (const auto& other : others)
        if (!err)
            err = CToLHStr(other.text, &texts[other.index]);
    return err;
}

LocaleTime& GetLocaleInstance()
{
    // Never destroyed, since the memory manager may end earlier. The time manager releases the record.
    static LocaleTime& instance = *new LocaleTime;
    return instance;
}

// The record is published only once it is complete. After a failure m_record is still null, so a
// later call can try again.
MgErr LocaleTime::Create()
{
    if (m_record)
        return kNoErr;
    LocaleRecord* record = new (std::nothrow) LocaleRecord;
    if (!record || record->SetDefaults()) {
        delete record;
        return kMemErr;
    }
    m_record = record;
    return kNoErr;
}

void LocaleTime::Release()
{
    delete m_record;
    m_record = nullptr;
}

int32_t LocaleTime::LoadTimeZoneNames()
{
    static constexpr uint32_t newYear2003 = 3'124'224'000, july2003 = 3'139'862'400;
    if (Create())
        return 0;
    int32_t stored = 0;
    // The dates are 181 days apart, so a zone with daylight saving time is normally in it on one
    // of them, in January south of the equator. Without daylight saving both dates go to the
    // standard slot and the daylight name stays empty.
    for (const uint32_t seconds : {newYear2003, july2003}) {
        struct tm fields;
        char name[255];
        // strftime returns 0 when the zone has no name or the name doesn't fit; the buffer is then
        // not usable.
        if (ATime128ToTm(ATime128(0, seconds, 0, 0), &fields, nullptr, 0) ||
            !strftime(name, sizeof name, "%Z", &fields))
            continue;
        const LocaleZone zone = fields.tm_isdst > 0 ? kDaylightZone : kStandardZone;
        if (!CToLHStr(name, &m_record->texts[kZoneNames + zone]))
            stored = 1;
    }
    return stored;
}

// Without a record the copy still runs, from a null text, so that the caller's variable doesn't
// keep an old text beside the error.
static MgErr CopyText(OrNull<const LocaleRecord*> record, uint32_t index, OrNull<LStrHandle*> out)
{
    const LStrHandle text = record ? record->texts[index] : nullptr;
    const MgErr err = LStrFromPtr(out, LHStrLen(text), LHStrBuf(text));
    return record ? err : kMemErr;
}

MgErr LocaleTime::GetFormat(LocaleFormat localeFormat, LStrHandle* out) const
{
    if (!out) {
        DBG_REPORT(kDWarnInternal, "Bad Arg");
        return kArgErr;
    }
    if (localeFormat >= kLocaleFormats) {
        DBG_REPORT(kDWarnInternal, "Unhandled format code");
        (void)LStrFromPtr(out, 0, nullptr);  // emptying a text needs no memory
        return kArgErr;
    }
    const MgErr err = CopyText(m_record, kFormats + localeFormat, out);
    // An error from the copy comes first. A copy that worked but is empty becomes kArgErr, as for
    // format 1, which has no default.
    return err || LHStrLen(*out) ? err : kArgErr;
}

static MgErr GetName(OrNull<const LocaleRecord*> record, uint32_t table, int32_t index, uint32_t count, LStrHandle* out)
{
    // The cast turns a negative index into a huge one, so one comparison covers both ends. Short
    // month 11 is slot 26 + 11 = 37, the last before the AM/PM texts; index 12 would read "AM".
    if (!out || uint32_t(index) >= count) {
        DBG_REPORT(kDWarnInternal, "Bad args");
        return kArgErr;
    }
    return CopyText(record, table + uint32_t(index), out);
}

MgErr LocaleTime::GetDayName(int32_t dayIndex, LStrHandle* out) const { return GetName(m_record, kDayNames, dayIndex, 7, out); }
MgErr LocaleTime::GetShortDayName(int32_t dayIndex, LStrHandle* out) const
{
    return GetName(m_record, kShortDayNames, dayIndex, 7, out);
}
MgErr LocaleTime::GetMonthName(int32_t monthIndex, LStrHandle* out) const
{
    return GetName(m_record, kMonthNames, monthIndex, 12, out);
}
MgErr LocaleTime::GetShortMonthName(int32_t monthIndex, LStrHandle* out) const
{
    return GetName(m_record, kShortMonthNames, monthIndex, 12, out);
}

static uint32_t AMPMPair(int32_t alternative) { return alternative ? kAMPM + 2 : kAMPM; }

MgErr LocaleTime::GetAMPM(LStrHandle* out, int32_t index, bool alternative) const
{
    if (!out || uint32_t(index) > 1) {
        DBG_REPORT(kDWarnInternal, "Bad storage");
        return kArgErr;
    }
    return CopyText(m_record, AMPMPair(alternative) + uint32_t(index), out);
}

MgErr LocaleTime::GetZoneName(LStrHandle* out, LocaleZone zone) const
{
    if (!out || zone >= kLocaleZones) {
        DBG_REPORT(kDWarnInternal, "Bad arg");
        return kArgErr;
    }
    return CopyText(m_record, kZoneNames + zone, out);
}

MgErr LocaleTime::GetGMTDelta(bool daylightSaving, int32_t* seconds, OrNull<int32_t*> state)
{
    // Loading the zone names also creates a missing record, which is why this method isn't const.
    if (!m_record)
        LoadTimeZoneNames();
    // Both differences must be known, even though only one is asked for. On failure neither output
    // is written.
    if (!m_record || !seconds || m_record->gmtDelta[0] == kUnsetDelta || m_record->gmtDelta[1] == kUnsetDelta)
        return kArgErr;
    *seconds = m_record->gmtDelta[daylightSaving ? 1 : 0];
    if (state)
        *state = m_record->daylightState;
    return kNoErr;
}

static int32_t ParseName(const LStrHandle* names, int32_t count, const uint8_t** cursor, const uint8_t* end)
{
    // Starts at 0 so that the cursor stays in place unless the matcher reports a length.
    int32_t length = 0;
    const int32_t found = MatchNameListAt(names, count, *cursor, int32_t(end - *cursor), &length);
    *cursor += length;
    return found;
}

int32_t LocaleTime::ParseDayName(const uint8_t** cursor, const uint8_t* end) const
{
    return m_record ? ParseName(m_record->texts + kDayNames, 7, cursor, end) : -1;
}

int32_t LocaleTime::ParseShortDayName(const uint8_t** cursor, const uint8_t* end) const
{
    return m_record ? ParseName(m_record->texts + kShortDayNames, 7, cursor, end) : -1;
}

int32_t LocaleTime::ParseMonthName(const uint8_t** cursor, const uint8_t* end) const
{
    return m_record ? ParseName(m_record->texts + kMonthNames, 12, cursor, end) : -1;
}

int32_t LocaleTime::ParseShortMonthName(const uint8_t** cursor, const uint8_t* end) const
{
    const int32_t month = m_record ? ParseName(m_record->texts + kShortMonthNames, 12, cursor, end) : -1;
    if (month < 0)
        DBG_REPORT(kDPrintf, "found == kNotAMonth: " << month);
    return month;
}

int32_t LocaleTime::ParseAMPM(const uint8_t** cursor, const uint8_t* end, bool alternative) const
{
    if (!m_record)
        return -1;
    // The longer name is tried first, because the other may be its beginning.
    const LStrHandle* names = m_record->texts + AMPMPair(alternative);
    // This is 1 if PM is longer and therefore goes first. Names of equal length keep their order.
    const int32_t first = LHStrLen(names[1]) > LHStrLen(names[0]);
    const LStrHandle ordered[] = {names[first], names[1 - first]};
    const int32_t found = ParseName(ordered, 2, cursor, end);
    // The XOR undoes the swap: with PM in front, a match at 0 becomes 1, which is PM again. A miss
    // is returned before that, since -1 ^ 1 would give -2.
    return found < 0 ? found : found ^ first;
}

int32_t CompareStringLocaleAware(OrNull<LStrHandle*> a, OrNull<LStrHandle*> b, int32_t* errorInOut)
{
    if (*errorInOut)
        return 0;
    const bool aFilled = a && LHStrLen(*a), bFilled = b && LHStrLen(*b);
    if (aFilled && bFilled)
        *errorInOut = kNotSupportedErr;
    // A null pointer, a null handle and an empty text all count as unfilled. A filled a against an
    // empty b gives 1, the reverse -1. Two filled texts also give 0, so only the error tells them
    // from two empty ones.
    return int32_t(aFilled) - int32_t(bFilled);
}

MgErr ConvertSystemStringToUTF8(LStrHandle, LStrHandle*) { return kNotSupportedErr; }
MgErr ConvertUTF8StringToSystem(LStrHandle, LStrHandle*) { return kNotSupportedErr; }
