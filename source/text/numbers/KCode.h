// The k-code: a numeric display format in 16 bits. It says how a number is shown and with which precision,
// or as which kind of time. Programs and files hold it, so its ranges never change.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "text/numbers/NumericSupport.h"

using IntegerNumType = NumType;  // iB to uQ

using RealNumType = NumType;  // any but the complex ones

class FormatStringParser;
class JQSubString;
struct FormatSpec;
using DisplayFormat = FormatSpec;

using KCode = int16_t;
enum : KCode {
    kDecimalKCode = 64, kUnsignedKCode = 65, kHexKCode = 66, kOctalKCode = 67, kBinaryKCode = 68,
    kMaxKCodePrecision = 63,
    kDefaultKCode = -2,
};
// digits behind the point: 0 to 63, and for scientific notation to 62.
constexpr int16_t FixedKCode(int32_t digits) { return int16_t(-digits); }           // 0 to 63 behind the point
constexpr int16_t ScientificKCode(int32_t digits) { return int16_t(digits + 1); }   // 0 to 62

enum KCodeClasses : int32_t {
    kPolarClass = -100, kFixedClass = 0, kScientificClass = 1, kSIPrefixClass = 100, kEngineeringClass = 131,
    kRelTimeClass = 200, kAbsTimeClass = 512,
};
// One of the classes, or the code itself for 64 to 68. A code outside all ranges is reported: fixed, without digits.
KCodeClasses KCodeClass(KCode kCode);
int32_t KCodeValue(KCode kCode);  // the precision; 0 for 64 to 68
struct KCodeParts { int32_t kind, value; };
KCodeParts SplitKCode(KCode kCode);  // both at once

// Moves a code to the same precision in another class, or to a code that has none.
// group: one of KCodeClasses, or one of the codes from 64 to 68, which have no precision.
OUTSIDE_API void SetFormatKCode(KCode* kCodeInOut, int32_t group);

// Of absolute times; the low four bits count the digits of the second's fraction.
enum KCodeTimeFlag : int32_t {
    kTimePlain = 0,
    kTimeDigits = 0x000F, kTimeShown = 0x0010, kTime24Hours = 0x0020, kTimeSeconds = 0x0040,
    kDateShown = 0x0080, kDateDayFirst = 0x0100, kDateYear = 0x0200, kDateYearFirst = 0x0400, kDateYear4 = 0x0800,
    kTimeSystem = 0x1000, kDateSystem = 0x2000,  // the system's own formats instead
};
FLAGS(KCodeTimeFlag)
inline KCodeTimeFlag KCodeTimeFlags(KCode absTimeKCode) { return KCodeTimeFlag(absTimeKCode - kAbsTimeClass); }

// What a conversion says beyond its k-code.
struct KCodeExtra { int32_t leftJustify, padWithZeros, width; };

// -- From a k-code to a format string such as "%.3f"
OUTSIDE_API [[nodiscard]] MgErr KCodeToFormat(const KCode* kCode, LStrHandle* format);

// -- From a format to its k-code. A conversion that has none is reported and leaves *kCode alone.
void FormatInfoToKCode(KCode* kCodeInOut, const JQSubString& embeddedOrNone, uint8_t pad, bool leftJustify, int32_t width,
                       uint8_t conversion, int32_t precision, bool engineering, KCodeExtra* extra);
// -641: the parser stands at literal text.
[[nodiscard]] MgErr FormatParserToKCode(KCode* kCodeInOut, FormatStringParser* parser, KCodeExtra* extra);
// The first conversion of the format string counts. Without one: the status of the search.
[[nodiscard]] MgErr FormatStringToKCode(KCode* kCodeInOut, OrNull<LStrHandle> format, KCodeExtra* extra);
OUTSIDE_API [[nodiscard]] MgErr FormatStringToKCodeDefault(KCode* kCode, OrNull<LStrHandle> format);  // -2 when there is none
OUTSIDE_API void DisplayFormatToKCode(KCode* kCode, const DisplayFormat* format);

// Reads an integer under an integer k-code; under others it is decimal. 1: the whole text, but for blanks, was one.
// A number with something behind it is stored all the same.
int32_t StringToNumByKCode(const KCode* kCode, const void* text, int32_t length, RealNumType numType, void* value);
