/*
 * Prints numbers into string handles and reads them back from text. The printing functions build
 * the whole text in a local buffer or a std::string first and then hand it to PadLeftToLStr, which
 * alone sizes and fills the output handle. Real numbers go through MakeRealStr with a k-code made
 * from the precision. The two functions with a type map look the type up first and stop with
 * kArgErr if there is none, before they touch any output.
 */
#include "services/strings/NumberStrings.h"
#include "core/JQExcept.h"
#include "data/variants/NumericText.h"
#include "services/strings/StringPieces.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/CString.h"
#include <algorithm>
#include <cstring>

static constexpr int32_t kNumberBuffer = 1024;

// The width is a minimum, so a longer text is stored whole. `text` must not lie in *output:
// resizing may move the data, and the padding is written before the text is copied. With width 6
// and "1234", two pad characters come first and the text starts at byte 2.
MgErr PadLeftToLStr(int32_t width, LStrHandle* output, int32_t length, const char* text, char pad)
{
    const int32_t padding = std::max(width - length, 0);
    if (width > kMaxMadeString)
        return kMemErr;
    if (!padding)
        return LStrFromPtr(output, length, text);
    if (const MgErr err = SetLStrHandleSize(output, length + padding))
        return err;
    std::memset(LHStrBuf(*output), pad, size_t(padding));
    std::memcpy(LHStrBuf(*output) + padding, text, size_t(length));
    return kNoErr;
}

MgErr RTMakeIntStr(int32_t width, IntegerNumType numType, const void* value, LStrHandle* output, int32_t base, Bool32 isSigned)
{
    const bool isDecimal = base == 10;
    if (!value || (!isDecimal && base != 2 && base != 8 && base != 16))
        return kArgErr;
    uint64_t slot = 0;
    const bool isLong = NumSize(numType) == 8;
    std::memcpy(&slot, value, isLong ? 8 : 4);
    // Small types arrive in 4 bytes, where a negative value has its upper bits set. Cutting these
    // off makes -1 in a one-byte type 0xFF instead of 0xFFFFFFFF, so it has eight binary digits
    // and not 32.
    if (!isDecimal && NumSize(numType) < 4) {
        uint32_t word;
        std::memcpy(&word, value, sizeof word);
        word &= NumSize(numType) == 1 ? 0xFF : 0xFFFF;
        std::memcpy(&slot, &word, sizeof word);
    }
    char text[256];
    const int32_t length = IntToStr(&slot, text, sizeof text, base, isDecimal && isSigned, numType);
    return PadLeftToLStr(width, output, length, text, isDecimal ? ' ' : '0');
}

static MgErr MakeRealStr(int32_t width, KCode kCode, bool localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value)
{
    char text[kNumberBuffer];
    int32_t noPrefix = kNoSIPrefix;
    // Only the engineering class passes an exponent, which goes in as kNoSIPrefix; what it holds
    // after the call isn't used.
    int32_t* const exponent = KCodeClass(kCode) == kEngineeringClass ? &noPrefix : nullptr;
    const int32_t length = NumToTextEx(value, numType, &kCode, text, sizeof text, localDecimal ? GetDecimalPoint() : '.', exponent);
    return PadLeftToLStr(width, output, length, text, ' ');
}

MgErr RTMakeExpStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value)
{
    // The limit is one lower than for RTMakeFraStr, so that the digit in front of the point and
    // those behind it together stay within kMaxKCodePrecision.
    return MakeRealStr(width, ScientificKCode(std::clamp(precision, 0, kMaxKCodePrecision - 1)), localDecimal, output, numType, value);
}

MgErr RTMakeFraStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value)
{
    return MakeRealStr(width, FixedKCode(std::clamp<int32_t>(precision, 0, kMaxKCodePrecision)), localDecimal, output, numType, value);
}

MgErr RTMakeEngStr(int32_t width, int32_t precision, Bool32 localDecimal, LStrHandle* output, NumType numType, OrNull<const void*> value)
{
    // This k-code is the class constant plus the digit count: a precision of 40 gives
    // kEngineeringClass + 31.
    return MakeRealStr(width, int16_t(kEngineeringClass + std::clamp(precision, 0, 31)), localDecimal, output, numType, value);
}

static TDRNumeric NumericTypeOf(OrNull<const DSTM*> typeMap, int32_t typeIndex)
{
    return typeMap ? TDRNumeric(typeMap->GetTME(uint32_t(typeIndex)).GetTD()) : TDRNumeric();
}

MgErr RTMakeStrTDR(const DSTM* typeMap, int32_t numberTypeIndex, const void* value, int32_t width, KCode kCode, Bool32 localDecimal,
                   LStrHandle* output)
{
    const TDRNumeric type = NumericTypeOf(typeMap, numberTypeIndex);
    if (!type || !value)
        return kArgErr;
    // The text is a std::string, which may throw. OrThrow turns an error of the padding into an
    // exception too, and CodeOf makes the returned code from either.
    return CodeOf([&] {
        const std::string text = TDToText(type, value, kCode, localDecimal ? GetDecimalPoint() : '.');
        const char pad = kCode >= kHexKCode && kCode <= kBinaryKCode ? '0' : ' ';
        OrThrow(PadLeftToLStr(width, output, int32_t(text.size()), text.data(), pad));
    });
}

// Reads numbers without units or prefixes, and moves the cursor behind them.
static void ReadNumber(const uint8_t** cursor, int32_t length, int32_t numType, KCode kCode, uint8_t decimalPoint, OrNull<void*> value)
{
    // Indexed by the distance from kDecimalKCode, so the order must follow that of the k-codes up
    // to kBinaryKCode.
    static constexpr int32_t kBases[] = {10, 10, 16, 8, 2};
    if (kCode >= kDecimalKCode && kCode <= kBinaryKCode && NumClass(numType) <= kUnsignedInt) {
        // Integers are read with 64 bits and then converted to the type of the output. Real
        // numbers take the branches below even if the k-code is one of these.
        const int64_t number = StrToNum64(cursor, length, NumType(numType), kBases[kCode - kDecimalKCode], kCode != kDecimalKCode);
        ConvertNum(iQ, &number, numType, value);
    } else if (NumClass(numType) == kComplex)
        SciStrToComplex(cursor, length, numType | kAllowSIPrefix, value, decimalPoint);
    else
        SciStrToNum(cursor, length, numType | kAllowSIPrefix, value, decimalPoint);
}

MgErr RTStrToNumTDR(OrNull<int32_t*> offsetInOut, OrNull<LStrHandle> text, KCode kCode, Bool32 localDecimal, const DSTM* typeMap,
                    int32_t numberTypeIndex, void* output)
{
    const TDRNumeric type = NumericTypeOf(typeMap, numberTypeIndex);
    if (!type || !output)
        return kArgErr;
    // An offset outside the text is moved to its nearer end: with 4 bytes of text, 10 becomes 4
    // and leaves a length of 0.
    const int32_t start = std::clamp(offsetInOut ? *offsetInOut : 0, 0, LHStrLen(text)), length = LHStrLen(text) - start;
    const uint8_t* const first = LHStrBuf(text) + start;
    const uint8_t* end = first;
    const uint8_t decimalPoint = localDecimal ? GetDecimalPoint() : '.';
    // Clears the whole value first, so that it is 0 if the reader stores nothing.
    std::memset(output, 0, size_t(type.DataSize()));
    if (type.IsFixedPoint())
        TDFromText(type, first, length, output, kCode, decimalPoint, &end);
    else
        ReadNumber(&end, length, PlainTypeCode(type.GetTypeCode()), kCode, decimalPoint, output);
    if (offsetInOut)
        *offsetInOut = start + int32_t(end - first);
    return kNoErr;
}
