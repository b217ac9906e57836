/*
 * Checks the type of the data, turns it into an ATime128 or a number of seconds, and hands it to
 * the routines of the same names that work on those; parsing goes the opposite way. Infinities and
 * NaN have no date, so they branch off early and are written or read as numbers. TimeToText and
 * TextToTime serve the conversions of format strings: they first let ExpandFormat produce a plain
 * time format, then call the functions for absolute or relative times. For parsing, TextToTime
 * also prepares a starting date and limits the text that a zone's name can take.
 */
#include "services/strings/TimeValues.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "text/numbers/FloatClass.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/NumberScan.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/CString.h"
#include "text/times/TimeRoutines.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include <algorithm>
#include <string>

static int32_t NumTypeOf(const JQDataPtr& value) { return PlainTypeCode(value.GetTD().GetTypeCode()); }
static bool IsNumber(const JQDataPtr& value) { return IsBasicNumericCode(value.GetTD().GetTypeCode()); }
// IsNumber comes first, so that NumClass is asked only about numeric codes. Integers count as real
// here; only complex numbers are ruled out.
static bool IsReal(const JQDataPtr& value) { return IsNumber(value) && NumClass(NumTypeOf(value)) != kComplex; }

// With `append` the text is added to what the string holds, else it replaces it.
static MgErr PutText(LStrHandle* text, bool append, OrNull<const char*> made, int32_t length)
{
    return append ? JQSubString(text).Append(made, length) : LStrFromPtr(text, length, made);
}

MgErr AbsTimeToText(const JQSubString& format, const JQDataPtr& timeOrSeconds, LStrHandle* text, Bool32 append, Bool32 utc)
{
    if (!timeOrSeconds.GetData() || !(timeOrSeconds.GetTD().IsTimestamp() || IsReal(timeOrSeconds))) {
        DBG_REPORT(kDWarn, "AbsTimeToText called with inappropriate JQDataPtr");
        return kArgErr;
    }
    int32_t digits = 19;  // number of digits in the value's fraction
    if (!timeOrSeconds.GetTD().IsTimestamp()) {
        // Floating-point numbers get 5 digits and integers 0, in place of the 19 of a time stamp.
        digits = NumClass(NumTypeOf(timeOrSeconds)) == kFloat ? 5 : 0;
        // This must come before the conversion to a time stamp, because an infinity or NaN stands
        // for no point in time.
        if (ClassifyFloatNumber(timeOrSeconds.GetData(), NumType(NumTypeOf(timeOrSeconds))) != kFinite) {
            char word[5];
            const int32_t length = NumToText(timeOrSeconds.GetData(), NumType(NumTypeOf(timeOrSeconds)), kDefaultKCode, word, sizeof word);
            // A length of 0 means that no text was made, which is reported as an error instead of
            // storing an empty string.
            return length ? PutText(text, append, word, length) : kArgErr;
        }
    }
    ATime128 time;
    timeOrSeconds.GetDatumAsTimestamp(&time);
    return AbsTimeToText(format, &time, text, append, digits, utc);
}

MgErr RelTimeToText(const JQSubString& format, const JQDataPtr& seconds, LStrHandle* text, Bool32 append)
{
    if (!seconds.GetData() || !IsNumber(seconds)) {
        DBG_REPORT(kDWarn, "RelTimeToText called with non-numeric data");
        return kArgErr;
    }
    // What doesn't pass here is written as a number below: infinities, NaN and also all complex
    // numbers, which are numeric but not real. The format has no effect on them.
    if (IsReal(seconds) && ClassifyFloatNumber(seconds.GetData(), NumType(NumTypeOf(seconds))) == kFinite)
        return RelTimeToText(format, nullptr, text, append, seconds.GetDatumAsDouble());
    char number[200];
    const int32_t length = NumToText(seconds.GetData(), NumType(NumTypeOf(seconds)), ScientificKCode(3), number, sizeof number);
    const MgErr err = length ? PutText(text, append, number, length) : kArgErr;
    if (err)
        DBG_REPORT(kDPrintf, "Couldn't make a Inf/-Inf/NaN for Relative Time");
    return err;
}

// Reads "inf" or "nan" in place of a time.
static bool ReadSpecialNumber(const JQSubString& text, int32_t* offset, const JQDataPtr& output)
{
    const uint8_t *const start = text.dataPtr + *offset, *cursor = start;
    // The words are looked for with a cursor of their own, so `cursor` still stands before the
    // spaces and the sign when the number is read.
    TextCursor ahead(start, text.length - *offset);
    while (ahead.Peek() == ' ' || ahead.Peek() == '+' || ahead.Peek() == '-')
        ahead.Next();
    // Without one of these words the number must not be read at all, or the 12 of "12:30" would be
    // taken for the value.
    if (!SkipWord(ahead, "inf") && !SkipWord(ahead, "nan"))
        return false;
    const double value = SciTextToFloat64(&cursor, text.length - *offset, GetDecimalPoint(), 0);
    if (cursor == start)
        return false;
    // Without a datum the word is still consumed, so the caller's offset moves on in the same way.
    if (output.GetData())
        output.SetDatumFromDouble(value);
    *offset += int32_t(cursor - start);
    return true;
}

MgErr TextToAbsTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& initial,
                    const JQDataPtr& output, Bool32 utc)
{
    if (IsNumber(output) && !IsReal(output)) {
        DBG_REPORT(kDWarnInternal, "no complex time allowed in TextToAbsTime");
        return kArgErr;
    }
    // An offset equal to the length is allowed and means that no text is left.
    if (*offsetInOut < 0 || *offsetInOut > text.length)
        return kArgErr;
    // Only floating-point types can hold an infinity or NaN, so for integers and time stamps these
    // words go to the time parser like any other text. If a word is read, `initial` isn't looked
    // at.
    if (IsNumber(output) && NumClass(NumTypeOf(output)) == kFloat && ReadSpecialNumber(text, offsetInOut, output))
        return kNoErr;
    // The type of `initial` must fit even if it has no datum.
    if (!initial.GetTD().IsTimestamp() && !IsReal(initial)) {
        DBG_REPORT(kDWarn, "Bad Data Type");
        return kArgErr;
    }
    ATime128 time;
    if (initial.GetData())
        initial.GetDatumAsTimestamp(&time);
    // `time` goes in with the initial value and comes out as the result, so parts that the text
    // doesn't mention keep what `initial` supplied.
    const MgErr err = TextToAbsTime(format, text, offsetInOut, &time, utc);
    // After an error the output keeps its old value.
    if (!err && output.GetData())
        output.SetDatumFromTimestamp(time);
    return err;
}

MgErr TextToRelTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& output)
{
    // The type is checked even if the output has no datum, so parsing without storing needs a
    // numeric type too.
    if (!IsNumber(output)) {
        DBG_REPORT(kDWarn, "Non-numeric data in TextToRelTime");
        return kArgErr;
    }
    double seconds = 0;
    const MgErr err = TextToRelTime(format, text, offsetInOut, &seconds);
    if (!err && output.GetData())
        output.SetDatumFromDouble(seconds);
    return err;
}

// Converts the conversion into the form that the parser of time formats knows, which has no positions or units.
static MgErr ExpandFormat(const FormatConversion& how, bool isRelative, const JQSubString& text, LStrHandle* format, double value)
{
    // Rebuilds a single conversion from its parts. A precision of 3 and an empty time format give
    // "%.3t" for a relative time; a negative precision is left out, which gives "%t". The last
    // letter follows the kind of value, not the letter that the conversion had.
    std::string conversion = "%";
    if (how.precision >= 0)
        conversion += "." + std::to_string(how.precision);
    conversion += how.timeFormat;
    conversion += isRelative ? 't' : 'T';
    const FormatStringParser parser(JQSubString(conversion.data(), int32_t(conversion.size())));
    return parser.IsValid() ? GetExpandedTimeFormat(&parser, text, format, value) : kArgErr;
}

MgErr TimeToText(const FormatConversion& how, const JQDataPtr& value, LStrHandle* text)
{
    if (!value.GetData())
        return kArgErr;
    // The letter t means a relative time only for numbers. A time stamp is written as an absolute
    // time under either letter.
    const bool isRelative = how.code == 't' && IsNumber(value);
    AutoDSHandle<LStrHandle> format;
    const MgErr err = ExpandFormat(how, isRelative, JQSubString(), format.Slot(), isRelative ? value.GetDatumAsDouble() : 0);
    if (err)
        return err;
    // The flag `engineering` of the conversion is what selects UTC here and in TextToTime.
    return isRelative ? RelTimeToText(JQSubString(format.Get()), value, text, 0)
                      : AbsTimeToText(JQSubString(format.Get()), value, text, 0, how.engineering);
}

// Finds the end of a name such as CET or +0330.
static const uint8_t* EndOfZoneName(const uint8_t* cursor, const uint8_t* end)
{
    // Spaces before the name belong to it, so they are skipped before the first character decides
    // between an offset and a word. In " +0330 x" the name ends behind the last digit, in "CET12"
    // before the 1.
    const uint8_t* const start = std::find_if(cursor, end, [](uint8_t c) { return c != ' '; });
    if (start != end && (*start == '+' || *start == '-'))
        return std::find_if_not(start + 1, end, IsDigit);
    return std::find_if_not(start, end, [](uint8_t c) { return IsAlpha(c) || c == '#'; });  // an unknown zone is written as ###
}

// In a time format that ends with a zone's name, the name takes all the remaining text. This function cuts off the text that belongs to the
// next conversions.
static JQSubString WithoutTextBehindZone(const JQSubString& format, const JQSubString& text, int32_t offset)
{
    // Goes through the text field by field, only to learn where the zone begins. Errors are passed
    // over, since TextToAbsTime parses the same text again and returns them.
    TimeFormatParser parser(format, FormatText::kBorrowed);
    const uint8_t* cursor = text.dataPtr + offset;
    const uint8_t* const end = text.dataPtr + text.length;
    for (parser.Restart(); parser.HasMore(); parser.Next()) {
        const uint8_t* const start = cursor;
        TimeTextField found;
        // The shortened text keeps its beginning, so the caller's offset remains valid for it. For
        // the text "CET;5" and a format of just the zone, the field reaches the end and the text
        // is cut behind "CET".
        if (parser.IterText(&cursor, end, &found) == kNoErr && found.code == 'Z' && cursor == end)
            return JQSubString(text.dataPtr, int32_t(EndOfZoneName(start, end) - text.dataPtr));
    }
    return text;
}

// Returns the date that applies to the parts that the text leaves out: "12:30" means today, "March" the first of March of this year.
static ATime128 DateWithout(const JQSubString& format, bool utc)
{
    std::string codes;
    TimeFormatParser parser(format, FormatText::kBorrowed);
    for (parser.Restart(); parser.HasMore(); parser.Next())
        if (!parser.IsLiteral())
            codes += char(parser.GetCode());
    const auto has = [&](const char* any) { return codes.find_first_of(any) != codes.npos; };
    ATime128 time;
    tm fields{};
    GetCurrentATime128(&time);
    // A format with a year gets no date from today, but a default ATime128. The current time is
    // split into fields only if there is no year.
    if (has("Yy") || ATime128ToTm(time, &fields, nullptr, utc))
        return ATime128();
    fields.tm_hour = fields.tm_min = fields.tm_sec = 0;
    // As for mktime, -1 leaves open whether daylight saving time applies. The value for the
    // present moment may be wrong for the changed date.
    fields.tm_isdst = -1;
    // On 20 May, a format with only hours starts from 20 May 0:00, one with a day but no month
    // from 1 May, and one with a month from 1 January.
    if (has("mbBjd"))
        fields.tm_mday = 1;
    if (has("mbBj"))
        fields.tm_mon = 0;
    (void)TmToATime128(&fields, nullptr, &time, utc);  // time is 0 after an error
    return time;
}

MgErr TextToTime(const FormatConversion& how, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& output)
{
    const bool isRelative = how.code == 't' && IsNumber(output);
    AutoDSHandle<LStrHandle> format;
    // Unlike in TimeToText, the text from the offset on takes part, because it may itself name the
    // format of a relative time. The offset must therefore already lie within the text.
    if (const MgErr err = ExpandFormat(how, isRelative, JQSubString(text.dataPtr + *offsetInOut, text.length - *offsetInOut), format.Slot(), 0))
        return err;
    const JQSubString expanded(format.Get());
    if (isRelative)
        return TextToRelTime(expanded, text, offsetInOut, output);
    ATime128 initial = DateWithout(expanded, how.engineering);
    // `initial` is made with the same UTC setting as the parsing, so that both mean the same day.
    return TextToAbsTime(expanded, WithoutTextBehindZone(expanded, text, *offsetInOut), offsetInOut, JQDataPtr(GetATime128TD(), &initial), output,
                         how.engineering);
}

MgErr FormatDateTimeString(OrNull<LStrHandle> format, NumType numTypeOrTimestamp, void* datum, Bool32 utc, LStrHandle* output)
{
    AutoDSHandle<LStrHandle> expanded;
    const JQSubString given = LHStrLen(format) ? JQSubString(format) : JQSubString("%c");
    if (const MgErr err = GetExpandedTimeFormat(nullptr, given, expanded.Slot(), 0))
        return err;
    // Only the low byte is looked at for a number, while a time stamp must match as a whole.
    const bool isNumber = IsBasicNumericCode(numTypeOrTimestamp & 0xFF);
    if (!isNumber && numTypeOrTimestamp != kTimeStampCode) {
        DBG_REPORT(kDWarn, "FormatDateTimeString called with bad datatype");
        return kArgErr;
    }
    // The datum comes without a type descriptor, so one is made from the code for AbsTimeToText,
    // which then does the remaining checks.
    const TDR type = isNumber ? TDR(MakeDefault(PlainTypeCode(TDTypeCode(numTypeOrTimestamp & 0xFF)))) : GetATime128TD();
    return AbsTimeToText(JQSubString(expanded.Get()), JQDataPtr(type, datum), output, 0, utc);
}
