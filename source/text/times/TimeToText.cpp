// Printing times. The text is built in a std::string, which may throw; the exported functions catch that.
#include "core/memory/AutoDeletor.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "text/numbers/KCode.h"
#include "text/LocaleInfo.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/NumericSupport.h"
#include "text/times/TimeText.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

// Stores or appends the text that make(text) builds. make must return an error code.
template <class Make> static MgErr PutText(LStrHandle* text, bool append, Make make)
{
    // The whole text is built before the handle is touched, so an error code or an exception from
    // make leaves the old text as it was. Exceptions must end here, because the exported functions
    // report failure only by their MgErr.
    try {
        std::string made;
        if (const MgErr err = make(made))
            return err;
        return append ? JQSubString(text).Append(made.data(), int32_t(made.size()))
                      : LStrFromPtr(text, int32_t(made.size()), made.data());
    } catch (...) {
        return GetExceptionInCatch(_fileName_, __LINE__).err();
    }
}

static void Append(const JQSubString& view, std::string& text)
{
    // The length decides, not a terminator, so zero bytes are copied like others. It must not be
    // negative, since the cast would make it huge.
    text.append(reinterpret_cast<const char*>(view.dataPtr), size_t(view.length));
}

// Fractions

static double PinFraction(double fraction)
{
    // NaN fails both comparisons and so goes on to the report as well.
    if (fraction >= 0 && fraction < 1)
        return fraction;
    DBG_REPORT(kDWarn, "Bad fractions");
    // Keeps the part behind the point of a finite number from 1 upwards, so 2.25 gives 0.25.
    // Negative numbers, infinities and NaN give 0.
    return fraction >= 1 && std::isfinite(fraction) ? fraction - std::floor(fraction) : 0;
}

static MgErr AppendFraction(double fraction, int32_t digits, int32_t minDigits, std::string& text)
{
    constexpr int32_t kMostDigits = 0xFFFF;
    // With no digits wanted nothing is written, not even the decimal point, and that counts as
    // success.
    if (digits < 1 || digits > kMostDigits)
        return digits < 1 ? kNoErr : kArgErr;
    fraction = PinFraction(fraction);
    char number[80];
    // minDigits makes the conversion round at a later digit than the last one shown. The limit
    // keeps the precision within what a KCode can express; digits beyond it are filled with zeros
    // below.
    const int32_t precision = Min(Max(digits, minDigits), kMaxKCodePrecision);
    const int32_t length = NumToText(&fraction, fD, FixedKCode(precision), number, sizeof number);
    if (number[0] != '0')  // a fraction rounded up to 1 is shown as 0.99..., because it can't carry into the seconds
        std::fill(number + 2, number + length, '9');
    // Calculated before appending: the decimal point and exactly the wanted digits, whatever
    // length the number has.
    const size_t end = text.size() + size_t(digits) + 1;
    // Leaves out the digit before the point and cuts surplus digits without rounding. With digits
    // 2 and minDigits 6, 0.98765432 becomes "0.987654" and then ".98". With digits 3 and minDigits
    // 0, 0.9996 rounds to "1.000", is refilled to "1.999" and gives ".999".
    text.append(number + 1, size_t(Min(length, digits + 2) - 1));
    text.resize(end, '0');
    return kNoErr;
}

MgErr FractionText(LStrHandle* text, int32_t digits, Bool32 append, int32_t minDigits, double fraction)
{
    return PutText(text, append, [&](std::string& made) { return AppendFraction(fraction, digits, minDigits, made); });
}

// Relative times

struct RelTimeParts {
    // Has the same order as kRelTimeUnits. Units that the format lacks stay 0.
    double counts[std::size(kRelTimeUnits)] = {};
    double fraction = 0;
    // True until the minus sign has been written, so that it appears only once.
    bool isNegative = false;
};

// Splits a time into the units that the format contains, beginning with the largest. Each takes its whole count from the rest. An
// infinite time goes entirely to the largest unit.
static RelTimeParts SplitRelTime(RelTimeFormatParser& format, double seconds)
{
    // The units must be known before dividing, because a format may name them in any order while
    // the division has to begin with the largest. This pass leaves the parser at its end, so the
    // caller must restart it.
    bool isUsed[std::size(kRelTimeUnits)] = {};
    for (format.Restart(); format.HasMore(); format.Next())
        if (const RelTimeUnit* unit = format.IsLiteral() ? nullptr : FindRelTimeUnit(format.GetCode()))
            isUsed[unit - kRelTimeUnits] = true;
    RelTimeParts parts;
    parts.isNegative = seconds < 0;
    // The sign is kept apart, so all counts are divided and printed as positive numbers.
    double rest = std::fabs(seconds);
    for (size_t i = 0; i < std::size(kRelTimeUnits); ++i) {
        if (!isUsed[i])
            continue;
        // fmod of an infinity would be NaN and spoil all smaller units. With a remainder of 0 they
        // get 0 instead.
        const double remainder = std::isinf(rest) ? 0 : std::fmod(rest, kRelTimeUnits[i].seconds);
        // Subtracting the remainder first leaves a multiple of the unit, and round removes what
        // the division may add as an error. With D, H, M and S, 90061.5 s gives 1, 1, 1 and 1 with
        // 0.5 left; with only H and M it gives 25 and 1 with 1.5 left.
        parts.counts[i] = std::round((rest - remainder) / kRelTimeUnits[i].seconds);
        rest = remainder;
    }
    // Whole seconds that no unit took are dropped here, so a rest of 1.5 gives 0.5. An infinite
    // rest, possible if the format has no unit, gives NaN, which PinFraction turns into 0.
    parts.fraction = rest - std::floor(rest);
    return parts;
}

static MgErr AppendRelTimeCode(const TimeFormatParser& format, RelTimeParts& parts, std::string& text)
{
    // Must come before the search for a unit, which finds none for this code.
    if (format.GetCode() == 'u')
        return AppendFraction(parts.fraction, format.GetNumber(), 0, text);
    const RelTimeUnit* unit = FindRelTimeUnit(format.GetCode());
    if (!unit)
        return kNoErr;
    // The sign goes to the first unit in the order of the format, even if its count is 0: -30 s as
    // minutes and seconds gives "-00:30". A format with only %u shows no sign.
    if (std::exchange(parts.isNegative, false))
        text += '-';
    const double count = parts.counts[unit - kRelTimeUnits];
    // Pads to two digits, so 7 becomes "07", or stays "7" with the alternate flag. Larger counts
    // take as many digits as they need.
    if (count < 10 && !format.HasAlternate())
        text += '0';
    // The largest double has 309 digits before the point, so each count fits together with its
    // terminator.
    char number[320];
    text.append(number, size_t(std::snprintf(number, sizeof number, "%.0f", count)));
    return kNoErr;
}

static MgErr AppendRelTime(const JQSubString& format, double seconds, std::string& text)
{
    RelTimeFormatParser parser(format, FormatText::kBorrowed);
    RelTimeParts parts = SplitRelTime(parser, seconds);
    MgErr err = kNoErr;
    // The restart is needed because SplitRelTime has already run through the format.
    for (parser.Restart(); parser.HasMore() && !err; parser.Next()) {
        if (parser.IsLiteral())
            Append(parser.GetLiteral(), text);
        else
            err = AppendRelTimeCode(parser, parts, text);
    }
    // An error from a field is passed on as it is; a negative parser status, found after the loop,
    // becomes kArgErr. In both cases PutText discards what was built.
    return err || parser.GetStatus() >= 0 ? err : kArgErr;
}

MgErr RelTimeToText(const JQSubString& format, OrNull<const void*> unused, LStrHandle* text, Bool32 append, double seconds)
{
    return PutText(text, append, [&](std::string& made) { return AppendRelTime(format, seconds, made); });
}

static MgErr AppendOffset(double seconds, std::string& text)
{
    // The expanded format must live until AppendRelTime returns, because it is passed on as a view
    // of this handle. Negative offsets get their minus sign there; positive ones get no plus sign.
    AutoDSHandle<LStrHandle> format;
    const MgErr err = ExpandRelTimeSeparators(format.Slot());
    return err ? err : AppendRelTime(JQSubString(format.Get()), seconds, text);
}

// Words of the locale

// Appends a word of the locale. get(locale, handle) must store it in the handle.
template <class Get> static MgErr AppendWord(Get get, std::string& text)
{
    AutoDSHandle<LStrHandle> word;
    const MgErr err = get(GetLocaleInstance(), word.Slot());
    // The word is copied into the text while its handle still exists. After an error nothing is
    // appended.
    if (!err)
        Append(JQSubString(word.Get()), text);
    return err;
}

using GetNameProc = MgErr (LocaleTime::*)(int32_t index, LStrHandle* out) const;

static MgErr AppendName(GetNameProc getName, int32_t index, std::string& text)
{
    return AppendWord([&](LocaleTime& locale, LStrHandle* out) { return (locale.*getName)(index, out); }, text);
}

static MgErr AppendAMPM(int32_t index, bool alternative, std::string& text)
{
    return AppendWord([&](LocaleTime& locale, LStrHandle* out) { return locale.GetAMPM(out, index, alternative); },
                      text);
}

static MgErr AppendUTCName(std::string& text)
{
    return AppendWord([](LocaleTime& locale, LStrHandle* out) { return locale.GetZoneName(out, kUTCZone); }, text);
}

// Placeholders

static MgErr AppendPlaceholder(const TimeFormatParser& format, std::string& text)
{
    static constexpr struct {
        uint8_t code;
        const char* text;
    } placeholders[] = {
        {'A', "LWkNm"},      {'B', "LMnNm"},     {'a', "SWkNm"}, {'b', "SMnNm"}, {'H', "00"}, {'I', "00"},
        {'M', "00"},         {'S', "00"},        {'U', "00"},    {'W', "00"},    {'j', "00"}, {'Y', "YYYY"},
        {'y', "YY"},         {'Z', "###"},       {'d', "DD"},    {'m', "MM"},    {'w', "0"},  {'c', "Local Time & Date"},
        {'x', "Local Date"}, {'X', "Local Time"},
    };
    // These codes depend on the locale or on a number of digits, so the table can't hold them.
    // They show the second AM/PM word, an offset of zero and a fraction of zeros.
    switch (format.GetCode()) {
    case 'p': return AppendAMPM(1, false, text);
    case 'z': return AppendOffset(0, text);
    case 'u': return AppendFraction(0, format.GetNumber(), 0, text);
    }
    // A code without an entry, such as D, adds nothing and isn't an error.
    for (const auto& placeholder : placeholders)
        if (placeholder.code == format.GetCode())
            text += placeholder.text;
    return kNoErr;
}

MgErr TimeCodePlaceholder(const TimeFormatParser& parser, LStrHandle* text, Bool32 append)
{
    if (!text) {
        DBG_REPORT(kDWarn, "Bad arg");
        return kArgErr;
    }
    return PutText(text, append, [&](std::string& made) { return AppendPlaceholder(parser, made); });
}

// Absolute times

struct BrokenDownTime {
    // Kept beside its fields because AppendOffsetFromUTC needs both.
    ATime128 t;
    // Valid only if the conversion in AbsTimeToText succeeded, as is the fraction.
    struct tm fields;
    uint64_t fraction;
    int32_t fractionDigits;
    int32_t utc;
};

static MgErr AppendDigits(const BrokenDownTime& time, int32_t count, std::string& text)
{
    // More digits than wanted may be calculated, and the surplus is cut off, not rounded. A count
    // of 3 with fractionDigits 6 calculates 6, and with fractionDigits 19 only 15; a count of 18
    // with fractionDigits 19 calculates 19.
    const int32_t digits = count <= 15 && time.fractionDigits > 15 ? 15 : Max(count, time.fractionDigits);
    JQLocalString fraction;
    const MgErr err = FractionToDecimalDigits(time.fraction, digits, &fraction);
    // Skips the "0" before the decimal point; the extra 1 in the length is the point itself.
    if (!err)
        Append(JQSubString(fraction.dataPtr + 1, count + 1), text);
    return err;
}

static MgErr AppendOffsetFromUTC(const BrokenDownTime& time, std::string& text)
{
    ATime128 asUTC;
    // Reads the printed fields as if they were UTC; the difference from the real time is the
    // offset, daylight saving included. If 12:00 UTC is shown as 14:00, the result is 7200 s.
    // Passing the fraction as well makes it cancel out.
    if (UTCTmToATime128(&time.fields, &time.fraction, &asUTC))
        return kArgErr;
    return AppendOffset(double(asUTC - time.t), text);
}

static void AppendTwoDigits(int32_t number, bool skipZero, std::string& text)
{
    // Works for 0 to 99 only; a larger number would give a first character that isn't a digit.
    // With skipZero, 7 becomes "7", and 0 still gives "0".
    if (number >= 10 || !skipZero)
        text += char('0' + number / 10);
    text += char('0' + number % 10);
}

// Returns the value of a field that is printed with two digits; -1 for other codes.
static int32_t TwoDigitField(uint8_t code, const struct tm& fields)
{
    switch (code) {
    case 'm': return fields.tm_mon + 1;
    case 'd': return fields.tm_mday;
    case 'H': return fields.tm_hour;
    case 'M': return fields.tm_min;
    case 'S': return fields.tm_sec;
    }
    // None of the fields above is negative in a valid time, so the caller can tell this from a
    // value.
    return -1;
}

// Appends a field by strftime(), which defines the meaning of all codes that aren't plain numbers.
static void AppendField(const TimeFormatParser& format, const struct tm& fields, std::string& text)
{
    const char code[] = {'%', char(format.GetCode()), 0};
    char field[254];
    const char* start = field;
    size_t length = strftime(field, sizeof field, code, &fields);
    // Strips leading zeros but keeps the last character, so "007" becomes "7" and "000" becomes
    // "0".
    for (; format.HasAlternate() && length > 1 && *start == '0'; --length)
        ++start;
    text.append(start, length);
}

static MgErr AppendAbsTimeCode(const TimeFormatParser& format, const BrokenDownTime& time, std::string& text)
{
    const struct tm& fields = time.fields;
    if (const int32_t number = TwoDigitField(format.GetCode(), fields); number >= 0) {
        AppendTwoDigits(number, format.HasAlternate(), text);
        return kNoErr;
    }
    switch (format.GetCode()) {
    case 'a': return AppendName(&LocaleTime::GetShortDayName, fields.tm_wday, text);
    case 'A': return AppendName(&LocaleTime::GetDayName, fields.tm_wday, text);
    case 'b': return AppendName(&LocaleTime::GetShortMonthName, fields.tm_mon, text);
    case 'B': return AppendName(&LocaleTime::GetMonthName, fields.tm_mon, text);
    // Noon already counts as the second half of the day, with index 1.
    case 'p': return AppendAMPM(fields.tm_hour >= 12, format.Is24Hour(), text);
    case 'u': return AppendDigits(time, format.GetNumber(), text);
    case 'z': return AppendOffsetFromUTC(time, text);
    case 'Y':
        // tm_year counts from 1900, so 103 means 2003 and is written as "20" and "03". Two calls
        // with two digits each keep leading zeros, and work for years 0 to 9999.
        AppendTwoDigits((fields.tm_year + 1900) / 100, false, text);
        AppendTwoDigits((fields.tm_year + 1900) % 100, false, text);
        return kNoErr;
    // Without this case strftime would print a whole date for D.
    case 'D': return kNoErr;
    case 'Z':
        // strftime would name the computer's own zone even though the fields are in UTC. Local
        // times leave the switch and let strftime supply the name.
        if (time.utc)
            return AppendUTCName(text);
        break;
    case 'c': case 'x': case 'X':
        DBG_REPORT(kDWarnInternal, "Call GetExpandedTimeFormat before calling AbsTimeToText");
        return kNoErr;
    }
    AppendField(format, fields, text);
    return kNoErr;
}

MgErr AbsTimeToText(const JQSubString& expandedFormat, const ATime128* t, LStrHandle* text, Bool32 append,
                    int32_t fractionDigits, Bool32 utc)
{
    BrokenDownTime time;
    time.t = *t;
    time.fractionDigits = fractionDigits;
    time.utc = utc;
    // The range is tested first, so ATime128ToTm sees only times within the limits. If any part
    // fails, the fields and the fraction may be unset and must not be read. The one flag covers
    // the whole text, so placeholders and real values never mix.
    const bool isKnown = *t >= kMinParsedTime && *t <= kMaxParsedTime && !ATime128ToTm(*t, &time.fields, &time.fraction, utc);
    return PutText(text, append, [&](std::string& made) {
        TimeFormatParser parser(expandedFormat, FormatText::kBorrowed);
        MgErr err = kNoErr;
        for (parser.Restart(); parser.HasMore() && !err; parser.Next()) {
            if (parser.IsLiteral())
                Append(parser.GetLiteral(), made);
            else
                err = isKnown ? AppendAbsTimeCode(parser, time, made) : AppendPlaceholder(parser, made);
        }
        return err || parser.GetStatus() >= 0 ? err : kArgErr;
    });
}
