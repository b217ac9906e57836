// The k-code: a display format for numbers in 16 bits. It tells how a number is shown and with how
// many digits, or as what kind of time. Programs and files contain k-codes, so their ranges must
// never change.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "text/numbers/NumericSupport.h"

using IntegerNumType = NumType;  // iB to uQ

using RealNumType = NumType;  // any type except the complex ones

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
// Return the code for this number of digits behind the decimal point.
constexpr int16_t FixedKCode(int32_t digits) { return int16_t(-digits); }          // 0 to 63 digits
constexpr int16_t ScientificKCode(int32_t digits) { return int16_t(digits + 1); }  // 0 to 62 digits

enum KCodeClasses : int32_t {
    kPolarClass = -100, kFixedClass = 0, kScientificClass = 1, kSIPrefixClass = 100, kEngineeringClass = 131,
    kRelTimeClass = 200, kAbsTimeClass = 512,
};
// Returns one of the classes, or the code itself from 64 to 68. A code outside all ranges is
// reported, and treated as fixed notation without decimals.
KCodeClasses KCodeClass(KCode kCode);
int32_t KCodeValue(KCode kCode);  // the number of digits; 0 for codes 64 to 68
struct KCodeParts { int32_t kind, value; };
KCodeParts SplitKCode(KCode kCode);  // KCodeClass and KCodeValue in one call

// Changes a code to another class, with the same number of digits. group is one of KCodeClasses, or
// one of the codes 64 to 68, which have no number of digits.
CPP_API void SetFormatKCode(KCode* kCodeInOut, int32_t group);

// Flags of absolute times. The low four bits are the number of digits of the second's fraction.
enum KCodeTimeFlag : int32_t {
    kTimePlain = 0,
    kTimeDigits = 0x000F, kTimeShown = 0x0010, kTime24Hours = 0x0020, kTimeSeconds = 0x0040,
    kDateShown = 0x0080, kDateDayFirst = 0x0100, kDateYear = 0x0200, kDateYearFirst = 0x0400, kDateYear4 = 0x0800,
    kTimeSystem = 0x1000, kDateSystem = 0x2000,  // the system's own formats are used instead
};
FLAGS(KCodeTimeFlag)
inline KCodeTimeFlag KCodeTimeFlags(KCode absTimeKCode) { return KCodeTimeFlag(absTimeKCode - kAbsTimeClass); }

// The parts of a conversion that a k-code can't express.
struct KCodeExtra { int32_t leftJustify, padWithZeros, width; };

// -- From a k-code to a format string such as "%.3f"
CPP_API [[nodiscard]] MgErr KCodeToFormat(const KCode* kCode, LStrHandle* format);

// -- From a format to its k-code. A conversion without a k-code is reported, and doesn't change
// *kCode.
void FormatInfoToKCode(KCode* kCodeInOut, const JQSubString& embeddedOrNone, uint8_t pad, bool leftJustify, int32_t width,
                       uint8_t conversion, int32_t precision, bool engineering, KCodeExtra* extra);
// Returns -641 if the parser's next part is literal text.
[[nodiscard]] MgErr FormatParserToKCode(KCode* kCodeInOut, FormatStringParser* parser, KCodeExtra* extra);
// Uses the first conversion in the format string. If there is none, returns the status of the
// search.
[[nodiscard]] MgErr FormatStringToKCode(KCode* kCodeInOut, OrNull<LStrHandle> format, KCodeExtra* extra);
CPP_API [[nodiscard]] MgErr FormatStringToKCodeDefault(KCode* kCode, OrNull<LStrHandle> format);  // -2 if the format has no conversion
CPP_API void DisplayFormatToKCode(KCode* kCode, const DisplayFormat* format);

// Reads an integer as the k-code tells; with a k-code that isn't for integers, as a decimal number.
// Returns 1 if the whole text, except for blanks, was one number. If something follows the number,
// returns 0 but stores the number all the same.
int32_t StringToNumByKCode(const KCode* kCode, const void* text, int32_t length, RealNumType numType, void* value);
