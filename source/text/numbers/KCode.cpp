#include "text/numbers/KCode.h"
#include "core/DebugStream.h"
#include "core/SmallHelpers.h"
#include "text/strings/FormatParser.h"
#include "text/strings/StringFmtPrint.h"
#include "text/SupportManager.h"
#include "text/numbers/TextToNum.h"

namespace {

constexpr int32_t kLastAbsTime = kAbsTimeClass + 0x3FFF, kFirstFixed = -kMaxKCodePrecision - 1;

// Classes whose codes are the class plus the precision.
struct KCodeRange { int32_t kind, largestPrecision; };
constexpr KCodeRange kScientific{kScientificClass, 62}, kSIPrefix{kSIPrefixClass, 30},
    kEngineering{kEngineeringClass, 31}, kRelTime{kRelTimeClass, 99};
constexpr KCodeRange kCountedRanges[] = {kScientific, kSIPrefix, kEngineering, kRelTime};

int16_t CodeInRange(KCodeRange range, int32_t precision)
{
    return int16_t(range.kind + Pin(precision, 0, range.largestPrecision));
}

// Returns the conversion letter that a format string has for a numeric class.
uint8_t ConversionOfClass(int32_t kind)
{
    switch (kind) {
    case kDecimalKCode: return 'd';
    case kUnsignedKCode: return 'u';
    case kHexKCode: return 'x';
    case kOctalKCode: return 'o';
    case kBinaryKCode: return 'b';
    case kScientificClass:
    case kEngineeringClass: return 'e';
    case kSIPrefixClass: return 'p';
    default: return 'f';
    }
}

int32_t PrintTimeOfDay(char* to, KCodeTimeFlag flags)
{
    int32_t separator = gMGConfigSettings.timeSeparator ? gMGConfigSettings.timeSeparator : ':';
    int32_t length;
    if (flags & kTimeSystem)
        length = SPrintf(to, "%%X");
    else
        length = SPrintf(to, "%%%c%c%%M", flags & kTime24Hours ? 'H' : 'I', separator);
    if ((flags & (kTimeSeconds | kTimeSystem)) == kTimeSeconds)
        length += SPrintf(to + length, "%c%%S", separator);
    if (flags & kTimeDigits)
        length += SPrintf(to + length, "%%%du", flags & kTimeDigits);
    if (!(flags & (kTime24Hours | kTimeSystem)))
        length += SPrintf(to + length, " %%p");
    return length;
}

int32_t PrintDate(char* to, KCodeTimeFlag flags)
{
    if (flags & kDateSystem)
        return SPrintf(to, "%%x");
    int32_t separator = gMGConfigSettings.dateSeparator ? gMGConfigSettings.dateSeparator : '/';
    int32_t year = flags & kDateYear4 ? 'Y' : 'y';
    int32_t length = 0;
    if ((flags & kDateYear) && (flags & kDateYearFirst))
        length = SPrintf(to, "%%%c%c", year, separator);
    bool dayFirst = flags & kDateDayFirst;
    length += SPrintf(to + length, "%%%c%c%%%c", dayFirst ? 'd' : 'm', separator, dayFirst ? 'm' : 'd');
    if ((flags & kDateYear) && !(flags & kDateYearFirst))
        length += SPrintf(to + length, "%c%%%c", separator, year);
    return length;
}

MgErr AbsTimeToFormat(KCodeTimeFlag flags, OrNull<LStrHandle*> format)
{
    char text[64];
    int32_t length = SPrintf(text, "%%<");
    if (flags & kTimeShown)
        length += PrintTimeOfDay(text + length, flags);
    if ((flags & kDateShown) && (flags & kTimeShown))
        text[length++] = '\n';
    if (flags & kDateShown)
        length += PrintDate(text + length, flags);
    length += SPrintf(text + length, ">T");
    return SetLStrHandleText(format, text, length);
}

MgErr RelTimeToFormat(int32_t digits, OrNull<LStrHandle*> format)
{
    char text[32];
    int32_t length = SPrintf(text, "%%<%%H:%%M:%%S%%%du>t", digits);
    return SetLStrHandleText(format, text, length);
}

KCodeTimeFlag TimeFlagsOfCode(uint8_t code)
{
    switch (code) {
    case 'H': return kTimeShown | kTime24Hours;
    case 'I':
    case 'M': return kTimeShown;
    case 'S': return kTimeShown | kTimeSeconds;
    case 'X': return kTimeShown | kTimeSystem;
    case 'Y': return kDateShown | kDateYear | kDateYear4;
    case 'y': return kDateShown | kDateYear;
    case 'c': return kTimeSystem | kDateSystem;
    case 'x': return kDateShown | kDateSystem;
    case 'A': case 'B': case 'U': case 'W': case 'a': case 'b': case 'd': case 'j': case 'm': case 'w':
        return kDateShown;
    default: return kTimePlain;
    }
}

int32_t TimeFlagsOfFormat(const JQSubString& timeFormat)
{
    KCodeTimeFlag flags = kTimePlain;
    int32_t digits = 0;
    TimeFormatParser parser(timeFormat);
    for (parser.Restart(); parser.HasMore(); parser.Next()) {
        if (parser.IsLiteral())
            continue;
        uint8_t code = parser.GetCode();
        flags |= TimeFlagsOfCode(code);
        if (code == 'X' || code == 'c' || code == 'u')
            digits = parser.GetNumber() & kTimeDigits;
    }
    return flags | digits;
}

}  // namespace

KCodeParts SplitKCode(KCode kCode)
{
    if (kCode >= -kMaxKCodePrecision && kCode <= 0)
        return {kFixedClass, -kCode};
    if (kCode >= kDecimalKCode && kCode <= kBinaryKCode)
        return {kCode, 0};
    for (KCodeRange range : kCountedRanges)
        if (kCode >= range.kind && kCode <= range.kind + range.largestPrecision)
            return {range.kind, kCode - range.kind};
    if (kCode >= kAbsTimeClass && kCode <= kLastAbsTime)
        return {kAbsTimeClass, kCode & kTimeDigits};
    if (kCode < kFirstFixed)
        return {kPolarClass, kCode - kPolarClass};
    DBG_REPORT(kDWarnInternal, "Bad k_code: " << kCode);
    return {kFixedClass, 0};
}

static int32_t FormatInGroup(int32_t group, int32_t precision)
{
    for (KCodeRange range : kCountedRanges)
        if (range.kind == group)
            return CodeInRange(range, precision);
    if (group == kFixedClass)
        return precision <= kMaxKCodePrecision ? FixedKCode(precision) : 0;
    if (group == kPolarClass)
        return precision < kFirstFixed - kPolarClass ? group + precision : group;
    if ((group >= kDecimalKCode && group <= kBinaryKCode) || (group > kAbsTimeClass && group <= kLastAbsTime))
        return group;
    if (group == kAbsTimeClass)
        return group + precision;
    DBG_REPORT(kDWarnInternal, "Wrong output k-code in SetFormat function:" << group);
    return 0;
}

void SetFormatKCode(KCode* kCodeInOut, int32_t group) { *kCodeInOut = int16_t(FormatInGroup(group, KCodeValue(*kCodeInOut))); }

KCodeClasses KCodeClass(KCode kCode) { return KCodeClasses(SplitKCode(kCode).kind); }
int32_t KCodeValue(KCode kCode) { return SplitKCode(kCode).value; }

MgErr KCodeToFormat(const KCode* kCode, LStrHandle* format)
{
    KCodeParts parts = SplitKCode(*kCode);
    if (parts.kind == kRelTimeClass || parts.kind == kAbsTimeClass) {
        MgErr err = parts.kind == kRelTimeClass ? RelTimeToFormat(parts.value, format)
                                                : AbsTimeToFormat(KCodeTimeFlags(*kCode), format);
        if (err)
            DBG_REPORT(kDWarn, "Bad Time FormatString created from KCode");
        return err;
    }
    DisplayFormat spec;
    spec.conversion = ConversionOfClass(parts.kind);
    spec.precision = Abs(parts.value);  // in the polar class, negative values stand for digits of fixed notation
    spec.engineering = parts.kind == kEngineeringClass;
    MgErr err = FormatSpecToString(&spec, format, false);
    if (err)
        DBG_REPORT(kDWarn, "Bad DisplayFormat from KCode");
    return err;
}

void FormatInfoToKCode(KCode* kCodeInOut, const JQSubString& embeddedOrNone, uint8_t pad, bool leftJustify, int32_t width,
                       uint8_t conversion, int32_t precision, bool engineering, KCodeExtra* extra)
{
    if (!embeddedOrNone.length)
        *extra = {leftJustify, pad == '0', width};
    switch (conversion) {
    case 'd': *kCodeInOut = kDecimalKCode; break;
    case 'u': *kCodeInOut = kUnsignedKCode; break;
    case 'x':
    case 'h': *kCodeInOut = kHexKCode; break;
    case 'o': *kCodeInOut = kOctalKCode; break;
    case 'b': *kCodeInOut = kBinaryKCode; break;
    case 'p': *kCodeInOut = CodeInRange(kSIPrefix, precision); break;
    case 'f': *kCodeInOut = FixedKCode(Pin(precision, 0, kMaxKCodePrecision)); break;
    case 'e':
    case 'g': *kCodeInOut = CodeInRange(engineering ? kEngineering : kScientific, precision); break;
    case 't': *kCodeInOut = CodeInRange(kRelTime, precision); break;
    case 'T':
        *kCodeInOut = int16_t(kAbsTimeClass + (embeddedOrNone.length ? TimeFlagsOfFormat(embeddedOrNone)
                                                          : kTimeSystem | kDateSystem | (precision & kTimeDigits)));
        break;
    case '.': break;
    default: DBG_REPORT(kDWarn, "unknown percentChar: [" << char(conversion) << "]");
    }
}

MgErr FormatParserToKCode(KCode* kCodeInOut, FormatStringParser* parser, KCodeExtra* extra)
{
    constexpr MgErr kNoCodeErr = -641;
    *extra = {};
    if (parser->IsLiteral()) {
        DBG_REPORT(kDWarnInternal, "Current format or FormatParser must be a code");
        return kNoCodeErr;
    }
    const FormatSpec& spec = parser->GetSpec();
    FormatInfoToKCode(kCodeInOut, parser->GetEmbedded(), spec.pad, spec.leftJustify, spec.width, spec.conversion,
                      parser->GetPrecision(), spec.engineering, extra);
    return kNoErr;
}

MgErr FormatStringToKCode(KCode* kCodeInOut, OrNull<LStrHandle> format, KCodeExtra* extra)
{
    FormatStringParser parser;
    parser.Init(JQSubString(format), true);
    if (parser.HasMore())
        return FormatParserToKCode(kCodeInOut, &parser, extra);
    const uint8_t* text = LHStrBuf(format);
    DebugStream report(_fileName_, __LINE__, _rcsid_, kDPrintf);
    report << "FormatInfo called with bad KCode: ";
    report.AppendRange(text, text + Min(LHStrLen(format), 100));
    report.Emit();
    return parser.GetStatus();
}

MgErr FormatStringToKCodeDefault(KCode* kCode, OrNull<LStrHandle> format)
{
    *kCode = kDefaultKCode;
    KCodeExtra extra;
    return FormatStringToKCode(kCode, format, &extra);
}

void DisplayFormatToKCode(KCode* kCode, const DisplayFormat* format)
{
    *kCode = kDefaultKCode;
    if (format->embeddedLength)
        DBG_REPORT(kDWarnInternal, "Conversion of DisplayFormat to KCode loses embedded information");
    int32_t precision = format->precision == -1 ? DefaultPrecision(format->conversion) : format->precision;
    KCodeExtra extra;
    FormatInfoToKCode(kCode, JQSubString(), format->pad, format->leftJustify, format->width, format->conversion,
                      precision, format->engineering, &extra);
}

int32_t StringToNumByKCode(const KCode* kCode, const void* text, int32_t length, RealNumType numType, void* value)
{
    int32_t kind = KCodeClass(*kCode);
    int32_t base = kind == kHexKCode ? 16 : kind == kOctalKCode ? 8 : kind == kBinaryKCode ? 2 : 10;
    bool isIntegerKind = kind >= kDecimalKCode && kind <= kBinaryKCode;
    bool isUnsigned = isIntegerKind ? kind == kUnsignedKCode : NumClass(numType) == kUnsignedInt;

    const uint8_t* start = static_cast<const uint8_t*>(text);
    const uint8_t* end = start + length;
    const uint8_t* cursor = start;
    const int32_t wide = isUnsigned ? uQ : iQ;  // floating-point targets accept all 64-bit integers
    const bool isFloat = NumClass(numType) == kFloat;
    int64_t number = StrToNum64(&cursor, length, isFloat ? NumType(wide) : numType, base, isUnsigned);
    if (cursor == start)
        return 0;
    if (NumClass(numType) > kFloat) {
        DBG_REPORT(kDWarn, "Cannot convert string to type " << (numType & 15) << ".");
        return 0;
    }
    ConvertNum(isFloat ? wide : iQ, &number, numType, value);
    while (cursor < end && *cursor == ' ')
        cursor++;
    return cursor == end;
}
