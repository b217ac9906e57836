/*
 * Formats numbers as text and scans them back, with a separate route for fixed-point types. Each
 * public function first asks whether the type is fixed-point. Such values become an FXP, and the
 * class of the format code picks the FXP routine that prints or scans it. Other types go to the
 * general number routines under their plain type code. When scanning, a fixed-point value keeps
 * full precision until TDFromText fits it to the type's format and range in one step.
 */
#include "data/variants/NumericText.h"
#include "core/DebugStream.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/TextToNum.h"
#include "types/fixedpoint/FXPText.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include <algorithm>
#include <cstring>

static void ReportFormat(int32_t kind) { DBG_REPORT(kDWarnInternal, "Unsupported format" << kind); }

// Rounds to a whole number. The result has one more bit, because rounding up may need it.
static FXP WholeNumber(const FXP& value, bool isSigned)
{
    // The lowest bit is worth at least 1, so there is no fraction to round.
    if (value.LsbExponent() >= 0)
        return value;
    // An unsigned 255.5 with 8 integer bits rounds to 256, which needs 9. The lower limit of 1
    // serves small fractions, whose integer word length can be zero or negative.
    const int32_t length = std::clamp(value.IntegerWordLength() + 1, 1, kMaxWordLength);
    return FXP::ConvertFormat(value, length, length, isSigned, kSaturate, kRoundHalfEven);
}

static std::string FixedPointToText(const FXP& value, KCode kCode, char decimalPoint)
{
    const auto [kind, digits] = SplitKCode(kCode);
    switch (kind) {
    case kDecimalKCode: case kUnsignedKCode:
        return FXPToDecimalText(WholeNumber(value, kind == kDecimalKCode && value.IsSigned()), -1, kFXPPlain);
    case kHexKCode:
        return FXPToHexText(value);
    case kOctalKCode:
        return FXPToOctalText(value);
    case kBinaryKCode:
        return FXPToBinaryText(value, '.');
    case kFixedClass:
        return FXPToDecimalText(value, digits, kFXPPlain, decimalPoint);
    case kScientificClass:
        return FXPToDecimalText(value, digits, kFXPScientific, decimalPoint);
    case kSIPrefixClass:
        return FXPToDecimalText(value, digits, kFXPPrefix, decimalPoint);
    case kEngineeringClass:
        return FXPToDecimalText(value, digits, kFXPEngineering, decimalPoint);
    default:
        ReportFormat(kind);
        return "";
    }
}

std::string TDToText(const TDRNumeric& td, const void* value, KCode kCode, uint8_t decimalPoint)
{
    if (td.IsFixedPoint())
        return FixedPointToText(TDRFixedPoint(td).Imp()->Value(value), kCode, char(decimalPoint));
    // The overloads call each other, but for opposite kinds of type, so the calls end after one
    // step. This one passes on only types that aren't fixed-point, and the other passes back only
    // fixed-point ones.
    char text[256];
    // The inner call fills the buffer before the string is built from it.
    return {text, size_t(TDToText(td, value, kCode, text, sizeof text, decimalPoint))};
}

int32_t TDToText(const TDRNumeric& td, const void* value, KCode kCode, char* text, int32_t size, uint8_t decimalPoint)
{
    if (!td.IsFixedPoint())
        return NumToTextEx(value, NumType(PlainTypeCode(td.GetTypeCode())), &kCode, text, size, decimalPoint);
    // Without room for the terminator nothing may be written; a size of 0 would otherwise give a
    // length of -1.
    if (size <= 0)
        return 0;
    const std::string digits = TDToText(td, value, kCode, decimalPoint);
    // With "12345" and a size of 4, this copies "123" and the terminator, and returns 3.
    const int32_t length = std::min(int32_t(digits.size()), size - 1);
    std::memcpy(text, digits.data(), length);
    text[length] = 0;
    return length;
}

// Reads the number at the start of the text. *used receives the number of its characters.
static FXP ScanFixedPoint(std::string text, const FXP& format, KCode kCode, char decimalPoint, size_t* used)
{
    *used = 0;
    switch (const int32_t kind = KCodeClass(kCode)) {
    case kHexKCode:
        // The second argument is the number of bits per digit: 4 here, 3 for octal and 1 for
        // binary.
        return FXPFromRadixText(text, 4, format.IsSigned(), used);
    case kOctalKCode:
        return FXPFromRadixText(text, 3, format.IsSigned(), used);
    case kBinaryKCode:
        return FXPFromRadixText(text, 1, format.IsSigned(), used);
    case kFixedClass: case kScientificClass: case kSIPrefixClass: case kEngineeringClass: case kDecimalKCode: case kUnsignedKCode:
        if (decimalPoint != '.') {  // makes the given character the only decimal point
            // This must come before the other replacement, which creates new periods. With a comma
            // as the decimal point, "1,5" becomes "1.5", while "1.5" becomes a 1 and a 5 on
            // separate lines. The length doesn't change, so *used also counts characters of the
            // caller's text.
            std::replace(text.begin(), text.end(), '.', '\n');
            std::replace(text.begin(), text.end(), decimalPoint, '.');
        }
        return FXPFromDecimalText(text, kMaxWordLength, used);  // with all bits, so that the value is rounded only once
    default:
        // *used stays 0, so that TDFromText stores nothing and returns false.
        ReportFormat(kind);
        return FXPZero;
    }
}

bool TDFromText(const TDRNumeric& td, const uint8_t* text, int32_t length, void* value, KCode kCode, uint8_t decimalPoint,
                OrNull<const uint8_t**> endOfFixedPoint)
{
    if (!td.IsFixedPoint()) {
        // The end address isn't written for these types, so the caller must not read it.
        if (endOfFixedPoint)
            DBG_REPORT(kDWarnInternal, "Reporting end of number not implemented for TDBasicNumericImp::FromText()");
        return NarrowStringToNumCore(text, length, PlainTypeCode(td.GetTypeCode()), value, &kCode, decimalPoint);
    }
    const TDFixedPointImp& imp = *TDRFixedPoint(td).Imp();
    const FXP format = imp.Format(), min = imp.RangeMin(), max = imp.RangeMax();
    // A negative length counts as empty text.
    const std::string digits(reinterpret_cast<const char*>(text), size_t(std::max(length, 0)));
    size_t used = 0;
    const FXP scanned = ScanFixedPoint(digits, format, kCode, char(decimalPoint), &used);
    if (endOfFixedPoint)
        *endOfFixedPoint = text + used;
    if (used) {
        bool overflowed = false;
        // The only rounding happens here, together with the limits of the type's range.
        const uint64_t word = FXP::ConvertFormat(scanned, format.WordLength(), format.IntegerWordLength(), format.IsSigned(), kSaturate,
                                                 kRoundHalfEven, &min, &max, &overflowed).Bits();
        // Writes eight bytes whatever the word length, so value must have room for them.
        std::memcpy(value, &word, sizeof word);
        if (imp.IncludesOverflowStatus())
            imp.SetOverflowStatus(value, overflowed);
    }
    // "12abc" in a decimal format stores 12 but returns false, because only two of the five
    // characters were used.
    return used && used == digits.size();
}
