/*
 * Sets the numbers and Booleans in a variant to random values, in place.
 * GVariantTDR_GetRandomNumberForType wraps the variant's data in a JQDataPtr, and RandomizeData
 * walks down through clusters and one-dimensional arrays to the single values. Each value starts
 * as a 64-bit number from Draw, which is then fitted to the type: to the bounds of a fixed-point
 * type, to the item count of an enumeration, or just to the size of the datum. The generator is
 * shared by all calls and protected by a lock.
 */
#include "core/threads/Lock.h"
#include "services/variants/TypeEditing.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include <ctime>
#include <random>

static uint64_t Draw()
{
    static Lock<"RandomValues"> lock;
    // Seeded once, on the first call, with the time in seconds; later calls continue the same
    // sequence.
    static std::minstd_rand baseGenerator(uint32_t(time(nullptr) % std::minstd_rand::modulus));
    // Both ends are included, so UINT64_MAX itself is never drawn.
    static std::uniform_int_distribution<uint64_t> rng(0, UINT64_MAX - 1);
    const std::lock_guard hold(lock);
    return rng(baseGenerator);
}

static FXP BoundIn(OrNull<JqVariant* const*> slot, const TDFixedPointImp& td, const FXP& otherwise)
{
    const TDRFixedPoint type(TypeInSlot(slot));
    // The data are touched only if the slot holds a fixed-point number; a missing or empty slot
    // gives the void type and ends with `otherwise`.
    const void* const value = type ? (*slot)->GetData() : nullptr;
    if (!value)
        return otherwise;
    const FXP bound = type.Imp()->Value(value);
    // A bound may have a different fixed-point type than the datum, so it is compared by value.
    // One outside the datum's range is ignored, not clipped.
    return td.RangeMin() <= bound && bound <= td.RangeMax() ? bound : otherwise;
}

// Returns the smallest value of the type that isn't less than `value`.
static uint64_t WordFrom(const FXP& value, const TDFixedPointImp& td)
{
    return FXP::ConvertFormat(value, int32_t(td.WordLength()), td.IntegerWordLength(), td.IsSigned(), kSaturate, kRoundTowardPosInf).Bits();
}

// Returns the lower bound if the type has no value between the bounds.
static uint64_t FixedPointFor(uint64_t draw, const TDFixedPointImp& td, OrNull<JqVariant**> lower, OrNull<JqVariant**> upper)
{
    const FXP from = BoundIn(lower, td, td.RangeMin()), to = BoundIn(upper, td, td.RangeMax());
    // Both bounds are rounded up, which keeps the lower one in and the upper one out. With four
    // fraction bits, 1.03 to 1.2 gives words 17 and 20, so count is 3 and the results are 17, 18
    // or 19, that is 1.0625 to 1.1875. A draw of 10 gives 17 + 10 % 3 = 18.
    const uint64_t first = WordFrom(from, td), count = from < to ? WordFrom(to, td) - first : 0;
    return first + (count ? draw % count : 0);
}

MgErr GetRandomValueForNumeric(const TDR& type, unsigned long long* value, OrNull<JqVariant**> lowerSlot, OrNull<JqVariant**> upperSlot)
{
    if (!value)
        return kArgErr;
    *value = Draw();
    if (type.IsFixedPoint())
        *value = FixedPointFor(*value, *TDRFixedPoint(type).Imp(), lowerSlot, upperSlot);
    // Other types return here with the full word; RandomizeNumber cuts it to the size of the
    // datum.
    if (!type.HasEnum())
        return kNoErr;
    // A draw of 17 with 5 items gives item 2. An enumeration without items has no valid value, so
    // it gives 0 and kArgErr and avoids a division by zero.
    const int32_t items = TDRBasicNumeric(type).Imp()->GetEnum()->GetNumStrings();
    *value = items ? *value % uint32_t(items) : 0;
    return items ? kNoErr : kArgErr;
}

static void StoreLowBits(uint64_t value, int32_t size, void* datum)
{
    switch (size) {
    case 1: *static_cast<uint8_t*>(datum) = uint8_t(value); break;
    case 2: *static_cast<uint16_t*>(datum) = uint16_t(value); break;
    case 4: *static_cast<uint32_t*>(datum) = uint32_t(value); break;
    // Every size but 1, 2 and 4 ends here, so such a datum must have room for at least 8 bytes.
    default: *static_cast<uint64_t*>(datum) = value;
    }
}

static MgErr RandomizeNumber(const JQDataPtr& datum, OrNull<JqVariant**> lower, OrNull<JqVariant**> upper)
{
    unsigned long long value = 0;
    const MgErr err = GetRandomValueForNumeric(datum.GetTD(), &value, lower, upper);
    if (err)
        return err;
    StoreLowBits(value, datum.GetTD().DataSize(), datum.GetData());
    TDRFixedPoint(datum.GetTD()).SetOverflowStatus(datum.GetData(), false);
    return kNoErr;
}

static bool HasRandomParts(const TDR& type)
{
    const TDRArrayBase array(type);
    // Elements without data have nothing to set, so arrays of them are skipped like those with
    // more dimensions.
    return type.IsClust() || (type.IsArrayOnly() && array.GetNumDims() == 1 && array.GetEltTD().DataSize());
}

static MgErr RandomizeData(const JQDataPtr& datum, OrNull<JqVariant**> lower, OrNull<JqVariant**> upper)
{
    const TDR& type = datum.GetTD();
    // Floating-point numbers, texts and other types that match no branch here keep their values,
    // also inside a cluster.
    if (type.IsNumeric() && !type.IsFloat())
        return RandomizeNumber(datum, lower, upper);
    if (type.IsBool())
        StoreLowBits(Draw() & 1, type.DataSize(), datum.GetData());
    MgErr err = kNoErr;
    if (HasRandomParts(type)) {
        DataNodeIter part(datum);
        for (int32_t left = datum.NumElts(); left > 0 && part.GetData() && !err; left--) {
            // The same bounds go to all parts; BoundIn decides for each fixed-point type whether
            // they apply. After an error, the parts already set keep their new values.
            err = RandomizeData(part, lower, upper);
            part = part.Advance(1);
        }
    }
    return err;
}

MgErr GVariantTDR_GetRandomNumberForType(FilledSlot slot, OrNull<JqVariant**> lowerSlot, OrNull<JqVariant**> upperSlot)
{
    if (!HoldsVariant(slot))
        return kArgErr;
    const JQDataPtr datum(TypeInSlot(slot), (*slot)->GetData());
    // A variant without data has nothing to set, which isn't an error.
    const MgErr err = datum.GetData() ? CodeOf([&] { return RandomizeData(datum, lowerSlot, upperSlot); }) : kNoErr;
    (*slot)->DeleteAllAttributes();
    DropEmptyJqVariant(slot);
    return err;
}
