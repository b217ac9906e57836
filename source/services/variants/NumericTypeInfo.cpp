/*
 * Reads and changes what the numeric type of a variant carries: representation, enumeration texts,
 * units and fixed-point properties. The readers wrap the type from TypeInSlot in a TDRNumeric,
 * which tests false for other kinds of type, and fill the caller's array or pointers. The writers
 * go through ChangeType, so they edit a writable copy that is stored only after the whole edit has
 * succeeded. GVariantTDR_ModifyNumeric replaces units and enumeration in one edit and empties the
 * variant if that fails, while the fixed-point writers leave it as it was.
 */
#include "data/variants/FixedPointProperties.h"
#include "services/variants/TypeEditing.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"

MgErr GVariantTDR_GetNumericInfo(FilledSlot numberSlot, uint32_t* representation)
{
    const TDRNumeric type(TypeInSlot(numberSlot));
    if (!representation || !type)
        return kArgErr;
    return CodeOf([&] { type.GetNumericRepresentation(GetuL(), representation); });
}

MgErr GVariantTDR_GetNumericFxpInfo(FilledSlot numberSlot, void* bits, void* range, uint8_t* includeOverflowStatus)
{
    const TDRNumeric type(TypeInSlot(numberSlot));
    if (!bits || !range || !includeOverflowStatus || !type)
        return kArgErr;
    return CodeOf([&] {
        // Each property is read with the type descriptor that gives its layout in the caller's
        // memory. The first error ends the chain and is returned.
        MgErr err = TDGetProperties(type, kFXPRepBits, GetPropFixedPointRepBitsTD(), bits);
        if (!err)
            err = TDGetProperties(type, kFXPRepRange, GetPropFixedPointRepRangeTD(), range);
        return err ? err : TDGetProperties(type, kFXPOverflowStatus, GetBoolTD(), includeOverflowStatus);
    });
}

// -- Enums and units

MgErr GVariantTDR_GetEnumInfo(FilledSlot numberSlot, UHandle* items)
{
    // This must come first: FillArray and EmptyArray below dereference *items, so a null handle
    // has to become an empty array before they run.
    if (const MgErr err = NeedArray(items, sizeof(LStrHandle)))
        return err;
    if (!HoldsVariant(numberSlot))
        return kArgErr;
    const TDRNumeric type(TypeInSlot(numberSlot));
    MgErr err = type ? kNoErr : kArgErr;
    // A number without an enumeration skips this block with kNoErr and ends with an empty array,
    // which is a valid answer. Another kind of type takes the same way out, but with kArgErr.
    if (type && type.HasEnum()) {
        const TDREnum texts(TDRBasicNumeric(type).Imp()->GetEnum());
        // Elements that the caller's array already had keep their handles when it is resized, so
        // PToLHStr receives either null or an old text to replace.
        err = FillArray<LStrHandle>(*items, texts.GetNumStrings(),
                                    [&](LStrHandle& item, uint32_t i) { return PToLHStr(texts.GetString(i), &item); });
        if (!err)
            return kNoErr;
    }
    // Reached after a failed fill too, so texts converted before the error are freed and not
    // returned as a partial list.
    EmptyArray<LStrHandle>(*items);
    return err;
}

constexpr int32_t kFirstBaseUnit = -9, kLastBaseUnit = 8;

static MgErr FillUnits(const TDRUnits& units, UHandle array)
{
    // Lives outside the lambda so that each entry goes on where the last one stopped. With
    // exponents only at codes -9 and -7, the first entry takes -9 and leaves -8 here; the second
    // skips -8, takes -7 and leaves -6.
    int32_t code = kFirstBaseUnit;
    return FillArray<UnitEntry>(array, units.GetUnitsCount(), [&](UnitEntry& entry, uint32_t) {
        while (code <= kLastBaseUnit && !units.GetExponent(code))
            code++;
        // Ends the fill if the type counts more units than it has nonzero exponents in the range,
        // so no code above 8 gets into an entry.
        if (code > kLastBaseUnit)
            return kFailureErr;
        entry = {int16_t(code), int16_t(units.GetExponent(code))};
        code++;
        return kNoErr;
    });
}

MgErr GVariantTDR_GetUnitInfo(FilledSlot numberSlot, UHandle* units)
{
    if (const MgErr err = NeedArray(units, sizeof(UnitEntry)))
        return err;
    if (!HoldsVariant(numberSlot))
        return kArgErr;
    const TDRNumeric type(TypeInSlot(numberSlot));
    const MgErr err = !type ? kArgErr : type.HasUnits() ? FillUnits(type.GetUnits(), *units) : kNoErr;
    // `err` has to be tested first: it is set when the type isn't numeric, and HasUnits() is then
    // not called on it.
    if (err || !type.HasUnits())
        EmptyArray<UnitEntry>(*units);
    return err;
}

static MgErr ReplaceUnits(TDWBasicNumeric& td, OrNull<UHandle*> array)
{
    std::span<const UnitEntry> entries;
    MgErr err = ReadArray(array, &entries);
    // `entries` stays empty for a null `array` as well as for an array without elements, so both
    // remove the units.
    if (err || entries.empty())
        return err ? err : td.RemoveUnits();
    TDWUnits units;
    for (size_t i = 0; i < entries.size() && !err; i++)
        err = units.SetUnit(entries[i].baseUnit, entries[i].exponent);
    return err ? err : td.SetUnits(TDRUnits(units));
}

static MgErr ReplaceEnum(TDWBasicNumeric& td, OrNull<UHandle*> array)
{
    std::span<const LStrHandle> texts;
    MgErr err = ReadArray(array, &texts);
    if (err || texts.empty())
        return err ? err : td.RemoveEnum();
    TDWEnum items;
    for (size_t i = 0; i < texts.size() && !err; i++)
        err = texts[i] ? items.AppendString(LHStrBuf(texts[i]), LHStrLen(texts[i])) : items.AppendString("");
    return err ? err : td.SetEnum(TDREnum(items));
}

MgErr GVariantTDR_ModifyNumeric(FilledSlot numberSlot, OrNull<UHandle*> enumItems, OrNull<UHandle*> units)
{
    if (!HoldsVariant(numberSlot))
        return kArgErr;
    return OrEmpty(numberSlot, ChangeType<TDWBasicNumeric>(numberSlot, [&](TDWBasicNumeric& td) {
        // Both replacements work on the same copy, so an error in the enumeration also discards
        // the new units.
        const MgErr err = ReplaceUnits(td, units);
        return err ? err : ReplaceEnum(td, enumItems);
    }));
}

// -- Fixed point

static MgErr SetFixedPoint(JqVariant** slot, FixedPointProperty id, const TDR& (*propertyTD)(), const void* property)
{
    if (!slot || !property)
        return kArgErr;
    // The result isn't passed through OrEmpty, and ChangeType stores nothing after an error, which
    // is how a failed change keeps the old type and value.
    return ChangeType<TDWFixedPoint>(slot, [&](TDWFixedPoint& td) {
        const TDContextDescription target(kMaxWordLength);
        return SetFixedPointProperties(td, id, false, propertyTD(), const_cast<void*>(property), &target);
    });
}

MgErr GVariantTDR_ModifyNumericFxpBitInfo(FilledSlot fixedPointSlot, const void* bits)
{
    // The property id and the descriptor function must match, as SetFixedPoint takes `bits` as an
    // untyped pointer. The pairs are those that GVariantTDR_GetNumericFxpInfo reads with.
    return SetFixedPoint(fixedPointSlot, kFXPRepBits, GetPropFixedPointRepBitsTD, bits);
}

MgErr GVariantTDR_ModifyNumericFxpRangeInfo(FilledSlot fixedPointSlot, const void* range)
{
    return SetFixedPoint(fixedPointSlot, kFXPRepRange, GetPropFixedPointRepRangeTD, range);
}

MgErr GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(FilledSlot fixedPointSlot, const uint8_t* includeOverflowStatus)
{
    return SetFixedPoint(fixedPointSlot, kFXPOverflowStatus, GetBoolTD, includeOverflowStatus);
}
