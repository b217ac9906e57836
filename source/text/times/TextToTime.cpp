// Reading times.
#include "core/memory/AutoDeletor.h"
#include "core/DebugStream.h"
#include "text/LocaleInfo.h"
#include "text/numbers/NumericSupport.h"
#include "text/numbers/TextToNum.h"
#include "text/times/TimeText.h"
#include <algorithm>
#include <cmath>

// Reads absolute and relative times from text by walking a format one piece at a time.
// ReadPieces() has IterText() match each piece; IterText() moves a shared cursor over what it read
// and fills a TimeTextField, which a callback adds to a sum of seconds or puts into a DateReader.
// DateReader starts from an existing time, so fields that the text lacks keep their old values.
// Negative statuses are failures, which the entry points turn into kArgErr after storing the
// position reached. The codes c, x and X must be expanded before TextToAbsTime() is called.
static bool IsSpace(uint8_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// Returns the position at `offset`. An offset outside the text is moved to the nearer end.
static const uint8_t* CursorAt(const JQSubString& text, int32_t offset)
{
    return text.dataPtr + std::clamp(offset, 0, text.length);
}

static const uint8_t* SkipSpace(const uint8_t* cursor, const uint8_t* end)
{
    while (cursor != end && IsSpace(*cursor))
        ++cursor;
    return cursor;
}

// Fields of absolute times

struct NumberField {
    uint8_t code;
    // At most `digits` digits are read, so "20245" under Y leaves the 5 for the next piece. The
    // number is then moved into the range from min to max.
    int32_t digits, min, max;
    TimeTextStatus err;
};

static const NumberField* FindNumberField(uint8_t code)
{
    static constexpr NumberField fields[] = {  // the most frequent ones first
        {'Y', 4, 1600, 3000, kYearErr},     {'m', 2, 1, 12, kMonthErr},
        {'d', 2, 1, 31, kDayErr},           {'H', 2, 0, 23, kHourErr},
        {'M', 2, 0, 59, kMinuteErr},        {'S', 2, 0, 59, kSecondErr},
        {'I', 2, 1, 12, kHour12Err},        {'y', 4, 0, 2052, kShortYearErr},
        {'j', 3, 1, 366, kDayOfYearErr},    {'w', 1, 0, 6, kWeekdayErr},
        {'U', 2, 0, 53, kSundayWeekErr},    {'W', 2, 0, 99, kMondayWeekErr},
    };
    for (const NumberField& field : fields)
        if (field.code == code)
            return &field;
    return nullptr;
}

// Needs at least one digit, and leaves the cursor alone if there is none. A number out of range is
// no error: "75" for M gives 59, and "0" for d gives 1.
static int32_t ReadNumberField(const NumberField& field, const uint8_t** cursor, const uint8_t* end, TimeTextField* found)
{
    const uint8_t* const first = SkipSpace(*cursor, end);
    const uint8_t* const last = first + Min(field.digits, int32_t(end - first));
    const uint8_t* c = first;
    int32_t number = 0;
    for (; c != last && *c >= '0' && *c <= '9'; ++c)
        number = number * 10 + (*c - '0');
    if (c == first)
        return field.err;
    found->count = std::clamp(number, field.min, field.max);
    *cursor = c;
    return 0;
}

using ParseNameProc = int32_t (LocaleTime::*)(const uint8_t** cursor, const uint8_t* end) const;

static int32_t ReadName(ParseNameProc parse, TimeTextStatus err, const uint8_t** cursor, const uint8_t* end,
                        TimeTextField* found)
{
    const int32_t index = (GetLocaleInstance().*parse)(cursor, end);
    // Index 0 is a name too, so only negative values mean that nothing matched.
    if (index < 0)
        return err;
    found->count = index;
    return 0;
}

static int32_t ReadFraction(const uint8_t** cursor, const uint8_t* end, TimeTextStatus err, TimeTextField* found)
{
    return ParseDecimalFraction(cursor, end, &found->fraction) ? int32_t(err) : 0;
}

static int32_t ReadAMPM(const TimeFormatParser& format, const uint8_t** cursor, const uint8_t* end, TimeTextField* found)
{
    // Is24Hour() covers the codes met so far, so an H counts here only if it comes before p in the
    // format.
    const int32_t index = GetLocaleInstance().ParseAMPM(cursor, end, format.Is24Hour());
    if (index < 0)
        return kAMPMErr;
    found->count = index;
    return 0;
}

// Skips the name of a time zone. It ends where the next part of the format matches.
static int32_t SkipZoneName(const JQSubString& restOfFormat, const uint8_t** cursor, const uint8_t* end)
{
    // A second parser looks ahead, so the caller's parser keeps its place in the format.
    TimeFormatParser next(restOfFormat, FormatText::kBorrowed);
    next.Restart();
    // With nothing after the zone, the name takes the rest of the text. Before another code only
    // letters are skipped, so the name then ends at its first space or digit.
    if (!next.HasMore())
        *cursor = end;
    else if (!next.IsLiteral())
        *cursor = std::find_if_not(*cursor, end, IsAlpha);
    else {
        // The literal itself is left for the next piece: if ", " follows the zone, "Central Time,
        // 10" is read up to the comma.
        const int32_t found = JQSubString(*cursor, int32_t(end - *cursor)).Find(next.GetLiteral(), 0);
        if (found < 0)
            return kZoneErr;
        *cursor += found;
    }
    return 0;
}

// Relative times

static int32_t ReadUnit(const uint8_t** cursor, const uint8_t* end, TimeTextField* found)
{
    const RelTimeUnit* unit = FindRelTimeUnit(found->code);
    if (!unit) {
        DBG_REPORT(kDWarnInternal, "Don't know symbol to parse in RelTimeFormatParser::TextIter");
        return kTimeCodeErr;
    }
    // Works on a copy of the cursor, so a lone minus sign or a missing number leaves the caller's
    // position unchanged.
    const uint8_t* c = SkipSpace(*cursor, end);
    const bool isNegative = c != end && *c == '-';
    c += isNegative;
    if (c == end || !IsDigit(*c))
        return unit->err;
    // Unlike the fields of a date, the count is not moved into a range: "90" stays 90 for any
    // unit.
    const int64_t count = StrToInt64Core(&c, int32_t(end - c), iQ, 10);
    found->count = isNegative ? -count : count;
    *cursor = c;
    return 0;
}

int32_t RelTimeFormatParser::IterText(const uint8_t** cursor, const uint8_t* end, TimeTextField* found) const
{
    if (IsLiteral())
        return TimeFormatParser::IterText(cursor, end, found);
    *found = {GetCode(), 0, 0};
    return found->code == 'u' ? ReadFraction(cursor, end, kRelFractionErr, found) : ReadUnit(cursor, end, found);
}

// Reads the text piece by piece, and calls store(found) for each field. After a piece that doesn't match, reading continues at
// the same place in the text, so the last status tells whether the text followed the format.
template <class Store>
static int32_t ReadPieces(TimeFormatParser* format, const uint8_t** cursor, const uint8_t* end, Store store,
                          OrNull<bool*> hasPlaceholder = nullptr)
{
    int32_t status = 0;
    for (format->Restart(); format->HasMore(); format->Next()) {
        TimeTextField found;
        status = format->IterText(cursor, end, &found);
        // Literals have no code, so they are matched but not stored.
        if (!status && found.code)
            store(found);
        if (hasPlaceholder && status == kTimeTextPlaceholder)
            *hasPlaceholder = true;
    }
    // An error in the format outranks the status of the text. An empty format gives 0 if the
    // parser has no error.
    return format->GetStatus() < 0 ? format->GetStatus() : status;
}

static bool StartsWithNoCase(const uint8_t* cursor, const uint8_t* end, const char* word)
{
    return end - cursor >= 3 && JQSubString(cursor, 3).CaseCompare(word, 3) == 0;
}

// The leading sign applies to the whole sum: "-1:30" with %H:%M gives -(3600 + 1800) = -5400.
// `seconds` is written only if reading succeeds.
static int32_t ReadRelTime(const JQSubString& format, const uint8_t** cursor, const uint8_t* end, double* seconds)
{
    bool isNegative = false;
    // Signs and white space may be mixed, and one minus among them is enough: "- -5" is still
    // negative.
    for (; *cursor != end && (IsSpace(**cursor) || **cursor == '+' || **cursor == '-'); ++*cursor)
        isNegative = isNegative || **cursor == '-';
    double sum = 0;
    int32_t status = 0;
    // These words stand in for the whole format, which is not looked at in this case. They are
    // tested first because a unit has to start with a digit.
    if (StartsWithNoCase(*cursor, end, "inf") || StartsWithNoCase(*cursor, end, "nan"))
        SciStrToNum(cursor, int32_t(end - *cursor), fD, &sum, GetDecimalPoint());
    else {
        RelTimeFormatParser parser(format, FormatText::kBorrowed);
        status = ReadPieces(&parser, cursor, end, [&](const TimeTextField& found) {
            // A stored code without a unit can only be u, since ReadUnit() rejects the others.
            if (const RelTimeUnit* unit = FindRelTimeUnit(found.code))
                sum += double(found.count) * unit->seconds;
            else
                sum += ATime128FractionAsDouble(ATime128::FromParts(0, found.fraction));
        });
    }
    if (status >= 0)
        *seconds = isNegative ? -sum : sum;
    return status;
}

// The offset is updated on failure too, and then shows how far reading came. `seconds` keeps its
// value in that case.
MgErr TextToRelTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut, double* seconds)
{
    const uint8_t* cursor = CursorAt(text, *offsetInOut);
    const int32_t status = ReadRelTime(format, &cursor, text.dataPtr + text.length, seconds);
    *offsetInOut = int32_t(cursor - text.dataPtr);
    return status < 0 ? kArgErr : kNoErr;
}

// Reads the offset as a relative time of hours, minutes and seconds with the system's separator.
// With ":", "+05:30:00" gives 5 * 3600 + 30 * 60 = 19800.
static int32_t ReadOffset(const uint8_t** cursor, const uint8_t* end, TimeTextField* found)
{
    AutoDSHandle<LStrHandle> format;
    if (ExpandRelTimeSeparators(format.Slot()))
        return kTimeCodeErr;
    double seconds = 0;
    const int32_t status = ReadRelTime(JQSubString(format.Get()), cursor, end, &seconds);
    found->count = std::llrint(seconds);
    return status;
}

// Pieces of absolute times

// Reads literal text. White space before it may differ from the format.
static int32_t ReadLiteralText(const JQSubString& literal, const uint8_t** cursor, const uint8_t* end)
{
    const uint8_t* const literalEnd = literal.dataPtr + literal.length;
    // Leading white space is dropped on both sides, so a literal of spaces alone matches even
    // where the text has none. The rest, including later spaces, must agree byte for byte.
    const uint8_t* const wanted = SkipSpace(literal.dataPtr, literalEnd);
    const uint8_t* const found = SkipSpace(*cursor, end);
    const ptrdiff_t length = literalEnd - wanted;
    // The length is checked first because std::equal() reads as many bytes from the text as the
    // literal has left.
    if (end - found < length || !std::equal(wanted, literalEnd, found))
        return kLiteralErr;
    *cursor = found + length;
    return 0;
}

static int32_t ReadCodeText(const TimeFormatParser& format, const uint8_t** cursor, const uint8_t* end, TimeTextField* found)
{
    if (const NumberField* field = FindNumberField(format.GetCode()))
        return ReadNumberField(*field, cursor, end, found);
    switch (format.GetCode()) {
    case 'A': return ReadName(&LocaleTime::ParseDayName, kDayNameErr, cursor, end, found);
    case 'a': return ReadName(&LocaleTime::ParseShortDayName, kShortDayNameErr, cursor, end, found);
    case 'B': return ReadName(&LocaleTime::ParseMonthName, kMonthNameErr, cursor, end, found);
    case 'b': return ReadName(&LocaleTime::ParseShortMonthName, kShortMonthNameErr, cursor, end, found);
    case 'p': return ReadAMPM(format, cursor, end, found);
    case 'u': return ReadFraction(cursor, end, kFractionErr, found);
    case 'z': return ReadOffset(cursor, end, found);
    // These codes stand for whole formats rather than one field, so no text is read for them here.
    case 'c': case 'x': case 'X':
        DBG_REPORT(kDWarnInternal, "Call GetExpandedTimeFormat before calling TextToAbsTime");
        return 0;
    }
    DBG_REPORT(kDWarnInternal, "Don't know symbol to parse in TimeFormatParser::TextIter");
    return kTimeCodeErr;
}

static bool SkipPlaceholder(const TimeFormatParser& format, const uint8_t** cursor, const uint8_t* end)
{
    AutoDSHandle<LStrHandle> text;
    if (TimeCodePlaceholder(format, text.Slot(), 0))
        return false;
    const JQSubString placeholder(text.Get());
    const JQSubString found(*cursor, Min(placeholder.length, int32_t(end - *cursor)));
    // An empty placeholder would match anywhere without reading anything, so it counts as no
    // match.
    if (!placeholder.length || found.CaseCompare(placeholder))
        return false;
    *cursor += placeholder.length;
    return true;
}

int32_t TimeFormatParser::IterText(const uint8_t** cursor, const uint8_t* end, TimeTextField* found) const
{
    *found = TimeTextField();
    if (IsLiteral())
        return ReadLiteralText(GetLiteral(), cursor, end);
    found->code = GetCode();
    // Kept because a reader can fail after moving the cursor, as ReadOffset() does when a later
    // unit is missing. The placeholder has to be looked for where the piece began.
    const uint8_t* const start = *cursor;
    const int32_t status = found->code == 'Z'
                               ? SkipZoneName(JQSubString(m_cursor, int32_t(m_end - m_cursor)), cursor, end)
                               : ReadCodeText(*this, cursor, end, found);
    if (status >= 0)
        return status;
    *cursor = start;
    return SkipPlaceholder(*this, cursor, end) ? int32_t(kTimeTextPlaceholder) : status;
}

bool TimeFormatParser::IsTextValid(const JQSubString& text)
{
    int32_t start, end, piece;
    // Position -1 lies in no field, so only the validity is of interest.
    return GetFieldStartEnd(text, -1, &start, &end, &piece);
}

// Finds the field that covers a position, as a range without its end. For "12:30" with %H:%M,
// position 3 gives 3 to 5 and piece 2, as literals are counted too. Position 2 is on the literal,
// so the results stay -1. Each piece has to match for a true result, but text left over after the
// last piece is not checked.
bool TimeFormatParser::GetFieldStartEnd(const JQSubString& text, int32_t positionOrNone, int32_t* start, int32_t* end,
                                        int32_t* piece)
{
    const uint8_t* cursor = text.dataPtr;
    bool isValid = true;
    *start = *end = *piece = -1;
    int32_t index = 0;
    for (Restart(); HasMore(); Next(), ++index) {
        const int32_t from = int32_t(cursor - text.dataPtr);
        TimeTextField found;
        // IterText() stands before && so that it still runs, and moves the cursor, after an
        // earlier piece has failed.
        isValid = IterText(&cursor, text.dataPtr + text.length, &found) >= 0 && isValid;
        const int32_t to = int32_t(cursor - text.dataPtr);
        if (*piece >= 0 || !found.code || positionOrNone < from || positionOrNone >= to)
            continue;
        *start = found.code == 'u' ? from + 1 : from;  // after the decimal point
        *end = to;
        *piece = index;
    }
    return isValid && GetStatus() == kFormatAtEnd;
}

// Absolute times

// The fields of a date. They begin with those of an existing date, and are replaced by what the text contains.
struct DateReader {
    // Has no initial value, like `fraction`: both must be filled from an existing time before
    // Store() or Finish() is called.
    struct tm fields;
    uint64_t fraction;
    int32_t dayOfYear = 0;  // 0 if the text has none
    int32_t pm = -1;        // 0 AM, 1 PM, -1 neither
    bool hasDay = false, hasMonth = false, hasField = false;

    void Store(const TimeTextField& found);
    void Finish(bool is24Hour);
};

// The first value that differs from the existing one wins. With an old day of 5, reading 5, 7 and
// 9 leaves 7, because the 5 changes nothing and doesn't count as stored.
static void StoreFirst(int* field, int32_t value, bool* isStored)
{
    if (*isStored || *field == value)
        return;
    *field = value;
    *isStored = true;
}

// Years 0 to 37 become 2000 to 2037, and 38 to 99 become 1938 to 1999. From 100 on, a year is
// taken as it is.
static int32_t FullYear(int32_t year) { return year >= 100 ? year : year >= 38 ? 1900 + year : 2000 + year; }

void DateReader::Store(const TimeTextField& found)
{
    const int32_t value = int32_t(found.count);
    // Also set by fields without a case below, such as the name of the weekday, which don't alter
    // the date.
    hasField = true;
    switch (found.code) {
    case 'S': fields.tm_sec = value; break;
    case 'M': fields.tm_min = value; break;
    case 'H': case 'I': fields.tm_hour = value; break;
    case 'd': StoreFirst(&fields.tm_mday, value, &hasDay); break;
    // Month numbers start at 1 but tm_mon at 0. The index of a month name is stored as it is.
    case 'm': StoreFirst(&fields.tm_mon, value - 1, &hasMonth); break;
    case 'B': case 'b': StoreFirst(&fields.tm_mon, value, &hasMonth); break;
    case 'Y': fields.tm_year = value - 1900; break;
    case 'y': fields.tm_year = FullYear(value) - 1900; break;
    case 'j': dayOfYear = value; break;
    case 'p': pm = pm < 0 ? value : pm; break;
    case 'u': fraction = found.fraction; break;
    }
}

// Settles what depends on several fields, so it has to run after the last Store().
void DateReader::Finish(bool is24Hour)
{
    // A day or month changed by the text outranks the day of the year. Day 60 is set as 60
    // January, which means 1 March, or 29 February in a leap year.
    if (dayOfYear && !hasDay && !hasMonth) {
        fields.tm_mon = 0;
        fields.tm_mday = dayOfYear;  // mktime() converts a day beyond January to the right month
    }
    // The remainder turns 12 into 0 before the half day is added: 12 AM gives 0, 12 PM gives 12
    // and 3 PM gives 15.
    if (pm >= 0 && !is24Hour)
        fields.tm_hour = fields.tm_hour % 12 + 12 * pm;
    fields.tm_isdst = -1;  // unknown: the new date may have another value than the old one
}

// `timeInOut` supplies the starting fields and is replaced only at the very end, so it keeps its
// value on an error. A text without fields also leaves it unchanged, but returns kNoErr.
MgErr TextToAbsTime(const JQSubString& expandedFormat, const JQSubString& text, int32_t* offsetInOut, ATime128* timeInOut, Bool32 utc)
{
    DateReader date;
    // Local times before 1960 can't be converted. They are read as UTC, which is enough if the text sets all fields.
    if (ATime128ToTm(*timeInOut, &date.fields, &date.fraction, utc) && ATime128ToUTCTm(*timeInOut, &date.fields, &date.fraction))
        return kArgErr;
    TimeFormatParser parser(expandedFormat, FormatText::kBorrowed);
    const uint8_t* cursor = CursorAt(text, *offsetInOut);
    const uint8_t* const end = text.dataPtr + text.length;
    bool isUnset = false;  // the text of an unset time stamp has placeholders for the date, and zeros
    const int32_t status = ReadPieces(&parser, &cursor, end, [&](const TimeTextField& found) { date.Store(found); }, &isUnset);
    *offsetInOut = int32_t(cursor - text.dataPtr);
    if (status < 0 || !date.hasField)
        return status < 0 ? kArgErr : kNoErr;
    // Is24Hour() is complete only now, after the walk through the whole format.
    date.Finish(parser.Is24Hour());
    ATime128 read;
    // Placeholders leave the old fields in place beside the zeros that were read. If this gives no
    // valid time, the old one stays, without an error.
    if (TmToATime128(&date.fields, &date.fraction, &read, utc))
        return isUnset ? kNoErr : kArgErr;
    PinToParsedTimeRange(&read);
    *timeInOut = read;
    return kNoErr;
}

MgErr TextToAbsTimeFromG(const JQSubString& format, const JQSubString& text, ATime128* timeInOut, int32_t* offsetInOut)
{
    AutoDSHandle<LStrHandle> expanded;
    // Without a parser, `format` is taken as an absolute time format, and a default is used if it
    // is empty. If this step fails, the offset and the time are left alone.
    const MgErr err = GetExpandedTimeFormat(nullptr, format, expanded.Slot(), 0);
    return err ? err : TextToAbsTime(JQSubString(expanded.Get()), text, offsetInOut, timeInOut, 0);
}
