/*
 * Reads and changes properties of a numeric type, such as its word length or range, through a
 * pointer to data whose type the caller describes. Both public functions first let CheckType
 * compare that description with the property, because everything after it trusts the layout.
 * GetProperty and SetProperty then take clusters apart with Property::Field and convert single
 * numbers to or from the caller's number type. Getting works from a Range that the public function
 * chose, and setting modifies the given type in place.
 */
#include "data/variants/FixedPointProperties.h"
#include "core/DebugStream.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <cmath>

namespace {
MgErr RefuseType(const char* function = "SetFixedPointProperties")
{
    DBG_REPORT(kDWarnInternal, "Invalid type for " << function);
    return kArgErr;
}

bool IsLike(const TDR& td, const TDR& expected) { return td.CmpTD(expected, kCmpAnyTypedef) == 0; }

// A value with its type: a field of a cluster, or a single datum.
struct Property {
    TDR td;
    void* data;

    // Valid only for a cluster; CheckType has made sure of that before the fields are used.
    Property Field(uint32_t index) const
    {
        const TDRCluster cluster(td);
        return {cluster.GetEltTD(index), static_cast<uint8_t*>(data) + cluster.GetEltOffset(index)};
    }
    void SetBool(bool value) const { *static_cast<uint8_t*>(data) = value; }
    bool GetBool() const { return *static_cast<uint8_t*>(data); }
    // numberTD must describe exactly the C++ type Number, as the conversion reads the value
    // through its address. The property itself may have another numeric type.
    template <class Number> void Set(const TDR& numberTD, Number value) const { JQDataPtr(td, data).ConvertNumFrom(numberTD, &value); }
    template <class Number> Number Get(const TDR& numberTD) const
    {
        Number value = 0;
        JQDataPtr(td, data).ConvertNumTo(numberTD, &value);
        return value;
    }
};

struct Range {
    double min, max, delta;

    // min may equal max, so a range of a single value is valid. {0, 10, 0.5} passes, but {0, 10,
    // 0} fails because of its delta, and so does anything infinite or NaN.
    bool IsValid() const { return std::isfinite(min) && std::isfinite(max) && std::isfinite(delta) && delta > 0 && min <= max; }
};

MgErr CheckType(FixedPointProperty id, const TDR& td, const char* function)
{
    switch (id) {
    case kFXPRepBits:
        return IsLike(td, GetPropFixedPointRepBitsTD()) ? kNoErr : RefuseType();
    case kFXPRepRange: case kFXPActualRange:
        return IsLike(td, GetPropFixedPointRepRangeTD()) ? kNoErr : RefuseType();
    case kFXPSigned:
        return td.IsBool() ? kNoErr : RefuseType();
    case kFXPOverflowStatus:
        return td.IsBool() ? kNoErr : RefuseType(function);
    // The case ranges rely on the order of the enumerators: an id inserted between the minimum and
    // the delta would be accepted as a number too. Any numeric type will do, because the values
    // are converted.
    case kFXPWordLength: case kFXPIntegerWordLength: case kFXPMin ... kFXPDelta: case kFXPActualMin ... kFXPActualDelta:
        return td.IsNumeric() ? kNoErr : RefuseType();
    // Unknown ids end here, so GetProperty needs no default case.
    default:
        DBG_REPORT(kDWarnInternal, "Unknown id: " << id);
        return kArgErr;
    }
}

void GetProperty(const TDRNumeric& td, const Range& range, FixedPointProperty id, const Property& property)
{
    switch (id) {
    // A cluster is filled by a call for each field. The indexes must follow the order of the
    // fields in the cluster type: sign, word length, integer word length.
    case kFXPRepBits:
        GetProperty(td, range, kFXPSigned, property.Field(0));
        GetProperty(td, range, kFXPWordLength, property.Field(1));
        return GetProperty(td, range, kFXPIntegerWordLength, property.Field(2));
    case kFXPSigned:
        return property.SetBool(td.IsSigned());
    case kFXPWordLength:
        return property.Set(GetuL(), td.WordLength());
    case kFXPIntegerWordLength:
        return property.Set(GetiW(), td.IntegerWordLength());
    // The declared and the actual ids share their code, since the caller has already chosen which
    // range to pass.
    case kFXPRepRange: case kFXPActualRange:
        GetProperty(td, range, kFXPMin, property.Field(0));
        GetProperty(td, range, kFXPMax, property.Field(1));
        return GetProperty(td, range, kFXPDelta, property.Field(2));
    case kFXPMin: case kFXPActualMin:
        return property.Set(GetfD(), range.min);
    case kFXPMax: case kFXPActualMax:
        return property.Set(GetfD(), range.max);
    case kFXPDelta: case kFXPActualDelta:
        return property.Set(GetfD(), range.delta);
    case kFXPOverflowStatus:
        // The type is tested first, so that other numeric types report false and aren't viewed as
        // fixed-point.
        return property.SetBool(td.IsFixedPoint() && TDRFixedPoint(td).IncludesOverflowStatus());
    }
}

// The limits that the type declares, which can be narrower than what its bits can hold.
Range DeclaredRange(const TDNumericImp& td) { return {td.RangeMinF64(), td.RangeMaxF64(), td.Delta().ToFloat64()}; }

// The limits of the bits themselves: an unsigned format of 8 bits, 4 of them for the integer part,
// reaches from 0 to 15.9375 in steps of 0.0625.
Range RangeOfFormat(const FXP& format) { return {format.MinValue().ToFloat64(), format.MaxValue().ToFloat64(), format.Delta().ToFloat64()}; }

// Setting

MgErr SetFormat(TDWFixedPoint& td, bool isSigned, uint32_t wordLength, int32_t integerWordLength, const ICompilerTargetInfo& target)
{
    // The length is checked while it is unsigned, because 4294967295 would turn into -1 in the
    // conversion to int32_t below.
    if (wordLength < 1 || wordLength > uint32_t(std::min(target.GetMaxWordLength(), kMaxWordLength)) || integerWordLength < kMinIntegerWordLength ||
        integerWordLength > kMaxIntegerWordLength)
        return kArgErr;
    td.SetEncoding(isSigned, int32_t(wordLength), integerWordLength, kFXPInvalidPartLength);
    return kNoErr;
}

MgErr SetRange(TDWFixedPoint& td, const Range& range, const ICompilerTargetInfo& target)
{
    if (!range.IsValid())
        return kArgErr;
    const FXP min = FXP::InitFromFloat64(range.min), max = FXP::InitFromFloat64(range.max), delta = FXP::InitFromFloat64(range.delta);
    // Computes the format that the range needs and checks it before the type is touched. For 0 to
    // 10 in steps of 0.5, 4 integer bits and 1 fractional bit are enough without a sign.
    const FXPEncoding needed = FXPEncodingForRange(min, max, delta);
    const bool fits = needed.wordLength <= target.GetMaxWordLength() && needed.integerWordLength >= kMinIntegerWordLength &&
                      needed.integerWordLength <= kMaxIntegerWordLength;
    return fits && td.SetRangeAndDelta(min, max, delta, &target) ? kNoErr : kArgErr;
}

MgErr SetProperty(TDWFixedPoint& td, FixedPointProperty id, const Property& property, const ICompilerTargetInfo& target)
{
    const TDFixedPointImp& now = *td.Imp();
    // Starts with the present range, so that setting one of its three numbers keeps the others
    // where possible.
    Range range = DeclaredRange(now);
    switch (id) {
    case kFXPRepBits:
        return SetFormat(td, property.Field(0).GetBool(), property.Field(1).Get<uint32_t>(GetuL()), property.Field(2).Get<int32_t>(GetiL()), target);
    case kFXPSigned:
        td.SetEncoding(property.GetBool(), int32_t(now.WordLength()), now.IntegerWordLength(), kFXPInvalidPartLength);
        return kNoErr;
    case kFXPWordLength:
        return SetFormat(td, now.IsSigned(), property.Get<uint32_t>(GetuL()), now.IntegerWordLength(), target);
    case kFXPIntegerWordLength:
        return SetFormat(td, now.IsSigned(), now.WordLength(), property.Get<int32_t>(GetiL()), target);
    case kFXPRepRange:
        return SetRange(td, {property.Field(0).Get<double>(GetfD()), property.Field(1).Get<double>(GetfD()), property.Field(2).Get<double>(GetfD())}, target);
    case kFXPMin:
        range.min = property.Get<double>(GetfD());
        // The other limit gives way if the new one passes it: with -5 to 5, a new minimum of 8
        // gives 8 to 8 and not an error. Setting the maximum works the same way in the other
        // direction.
        range.max = std::max(range.max, range.min);
        return SetRange(td, range, target);
    case kFXPMax:
        range.max = property.Get<double>(GetfD());
        range.min = std::min(range.min, range.max);
        return SetRange(td, range, target);
    case kFXPDelta:
        range.delta = property.Get<double>(GetfD());
        return SetRange(td, range, target);
    case kFXPOverflowStatus:
        td.SetIncludeOverflowStatus(property.GetBool());
        return kNoErr;
    // The actual limits follow from the format, so they can only be read.
    default:
        DBG_REPORT(kDWarnInternal, "Attempting to set fixed-point actual attributes");
        return kArgErr;
    }
}
}  // namespace

MgErr TDGetProperties(const TDRNumeric& td, FixedPointProperty id, const TDR& propertyTD, void* property)
{
    if (!td)
        return kArgErr;
    if (const MgErr err = CheckType(id, propertyTD, "TDGetProperties"))
        return err;
    // Accepts any numeric type, so the range is always the declared one, even for the ids of the
    // actual range.
    GetProperty(td, DeclaredRange(*td.Imp()), id, {propertyTD, property});
    return kNoErr;
}

MgErr SetFixedPointProperties(TDWFixedPoint& td, FixedPointProperty id, bool get, const TDR& propertyTD, void* property,
                              OrNull<const ICompilerTargetInfo*> target)
{
    if (!td)
        return kArgErr;
    // Only setting needs the target, for the longest word that it allows; getting works without
    // one.
    if (!get && !target) {
        DBG_REPORT(kDWarnInternal, "Must provide a context description when setting properties");
        return kArgErr;
    }
    if (const MgErr err = CheckType(id, propertyTD, "SetFixedPointProperties"))
        return err;
    if (!get)
        return SetProperty(td, id, {propertyTD, property}, *target);
    // Relies on the ids of the actual range and its three numbers being consecutive, from
    // kFXPActualRange to kFXPActualDelta.
    const bool isActual = kFXPActualRange <= id && id <= kFXPActualDelta;
    GetProperty(TDRNumeric(td.View()), isActual ? RangeOfFormat(td.Imp()->Format()) : DeclaredRange(*td.Imp()), id, {propertyTD, property});
    return kNoErr;
}
