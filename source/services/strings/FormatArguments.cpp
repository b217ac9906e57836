#include "services/strings/FormatArguments.h"
#include "core/DebugStream.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/LString.h"
#include "types/core/descriptors/TDTypeCode.h"

ValueKind KindOfValue(const TDR& typeOrNone)
{
    const TDTypeCode code = typeOrNone.GetTypeCode();
    if (IsBasicNumericCode(code))
        return code >= kTCEnumUInt8 && code <= kTCEnumUInt32 ? kEnumValue : kNumberValue;
    switch (code) {
    case kTCBoolean: return kBooleanValue;
    case kTCString:
    case kTCTag: return kStringValue;
    case kTCSubString: return kSubStringValue;
    case kTCPath: return kPathValue;
    default: break;
    }
    return typeOrNone.IsRefnumTag() ? kRefnumValue : typeOrNone.IsTimestamp() ? kTimeValue : kNoValue;
}

bool IsComplexNumber(const TDR& type) { return KindOfValue(type) == kNumberValue && NumClass(type.GetTypeCode()) == kComplex; }

static MgErr CheckConversion(const FormatConversion& conversion, const TDR& type)
{
    const ValueKind kind = KindOfValue(type);
    const bool isNumeric = kind == kNumberValue || kind == kEnumValue;
    bool fits = false;
    switch (conversion.code) {
    case 'b':
    case 'd':
    case 'e':
    case 'f':
    case 'g':
    case 'o':
    case 'p':
    case 'u':
    case 'x': fits = isNumeric || kind == kBooleanValue; break;
    case 's':
    case '[': fits = kind != kNoValue && kind != kNumberValue && kind != kTimeValue; break;
    case 't': fits = isNumeric && !IsComplexNumber(type); break;
    case 'T': fits = kind == kTimeValue || (isNumeric && !IsComplexNumber(type)); break;
    default: return conversion.hasLabel && !type.HasUnits() ? kFormatTypeErr : kFormatCodeErr;
    }
    return fits && (!conversion.hasLabel || type.HasUnits()) ? kNoErr : kFormatTypeErr;
}

MgErr CheckFormatString(const FormatParts& format, const FormatArguments& arguments, OrNull<int32_t*> failIndex)
{
    int32_t reached = 0;
    bool hasPositions = false;
    int32_t unused = 0;
    int32_t& fail = failIndex ? *failIndex : unused;
    fail = 0;
    for (const FormatPart& part : format) {
        if (!part.hasConversion)
            break;
        const FormatConversion& conversion = part.conversion;
        hasPositions |= conversion.position > 0;
        reached = conversion.position ? conversion.position : reached + 1;
        if (reached > arguments.Count())
            return kFormatTooManyErr;
        if (const MgErr err = CheckConversion(conversion, arguments.TypeOf(reached - 1))) {
            fail = reached;
            return err;
        }
    }
    return reached < arguments.Count() && !hasPositions ? kFormatTooFewErr : kNoErr;
}

static const char* DefaultConversion(const TDR& type)
{
    switch (KindOfValue(type)) {
    case kNoValue: return nullptr;
    case kNumberValue: return NumClass(type.GetTypeCode()) >= kFloat ? "%f " : "%d ";
    case kTimeValue: return "%T ";
    default: return "%s ";
    }
}

MgErr BuildDefaultFormat(const FormatArguments& arguments, std::string* format, OrNull<int32_t*> failIndex)
{
    constexpr size_t kLongestFormat = 254;
    format->clear();
    if (failIndex)
        *failIndex = 0;
    for (int32_t i = 0; i < arguments.Count(); i++) {
        const char* const conversion = DefaultConversion(arguments.TypeOf(i));
        if (!conversion) {
            DBG_REPORT(kDWarn, "unhandled type");
            if (failIndex)
                *failIndex = i;
            return kFormatTypeErr;
        }
        *format += conversion;
        if (format->size() > kLongestFormat)
            return kFormatTooManyErr;
    }
    return kNoErr;
}

MgErr PrepareFormat(OrNull<LStrHandle> given, const FormatArguments& arguments, std::optional<FormatParts>* format, OrNull<int32_t*> failIndex)
{
    if (LHStrLen(given) > 0)
        return CheckFormatString(format->emplace(std::string_view(reinterpret_cast<const char*>(LHStrBuf(given)), size_t(LHStrLen(given)))),
                                 arguments, failIndex);
    std::string made;
    const MgErr err = BuildDefaultFormat(arguments, &made, failIndex);
    format->emplace(made);
    return err;
}
