/*
 * Converts numeric values between the type codes of NumType. The work is done by a table of
 * functions with one entry for each pair of real types, where the source picks the row and the
 * target the column. Complex types have no entries: ConvertNum splits them into parts and sends
 * the parts through the same table. ConvertNumRun looks up one function for a whole run of real
 * values and calls ConvertNum value by value for the rest.
 */
#include "text/numbers/NumericSupport.h"
#include "core/DebugStream.h"
#include "core/ExportedInline.h"
#include "core/FloatingPointSupport.h"
#include <cstring>
#include <type_traits>

// ORDER NUMTYPE
const uint8_t gNumClass[16] = {64, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 3, 3, 3, 64};
// Codes 0 and 15 have size 0, by which ConvertNum tells that they can't be converted.
const uint8_t gNumSize[16] = {0, 1, 2, 4, 8, 1, 2, 4, 8, 4, 8, 8, 8, 16, 16, 0};

namespace {

// Copying the bytes also works at an unaligned address, where reading through a pointer to T would
// be undefined.
template <class T> T Load(const void* from)
{
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
template <class T> void Store(T value, void* to) { std::memcpy(to, &value, sizeof value); }

// A plain cast to an integer is undefined if the value is out of range, so only float and double
// reach the last branch.
template <class To> To FromReal(double x)
{
    if constexpr (std::is_same_v<To, int8_t>)
        return Float64ToInt8(x);
    else if constexpr (std::is_same_v<To, int16_t>)
        return Float64ToInt16(x);
    else if constexpr (std::is_same_v<To, int32_t>)
        return Float64ToInt32(x);
    else if constexpr (std::is_same_v<To, int64_t>)
        return Float64ToInt64(x);
    else if constexpr (std::is_same_v<To, uint8_t>)
        return Float64ToUInt8(x);
    else if constexpr (std::is_same_v<To, uint16_t>)
        return Float64ToUInt16(x);
    else if constexpr (std::is_same_v<To, uint32_t>)
        return Float64ToUInt32(x);
    else if constexpr (std::is_same_v<To, uint64_t>)
        return Float64ToUInt64(x);
    else
        return To(x);
}

template <class From, class To> void ConvertRun(const void* source, void* target, int32_t count)
{
    const auto* from = static_cast<const uint8_t*>(source);
    auto* to = static_cast<uint8_t*>(target);
    for (; count > 0; --count, from += sizeof(From), to += sizeof(To)) {
        const From value = Load<From>(from);
        // Integers don't go through a double, whose 53 significant bits can't hold every 64-bit
        // value. The cast keeps the low bits: an iL of 300 becomes 44 as an iB, and an iB of -1
        // becomes 4294967295 as a uL.
        if constexpr (std::is_integral_v<From> && std::is_integral_v<To>)
            Store(To(value), to);
        else
            Store(FromReal<To>(double(value)), to);
    }
}

using RunProc = void (*)(const void* source, void* target, int32_t count);

// ORDER NUMTYPE, without the complex ones
template <class From>
constexpr RunProc kRunsFrom[] = {ConvertRun<From, int8_t>,   ConvertRun<From, int16_t>,  ConvertRun<From, int32_t>,  ConvertRun<From, int64_t>,
                                 ConvertRun<From, uint8_t>,  ConvertRun<From, uint16_t>, ConvertRun<From, uint32_t>, ConvertRun<From, uint64_t>,
                                 ConvertRun<From, float>,    ConvertRun<From, double>,   ConvertRun<From, double>};
// Both indexes are the type code minus 1, so iB to fD is kRuns[0][9]. Code 0 and the codes above
// fX would be out of bounds; callers must rule them out.
constexpr const RunProc* kRuns[] = {kRunsFrom<int8_t>,   kRunsFrom<int16_t>,  kRunsFrom<int32_t>,  kRunsFrom<int64_t>,
                                    kRunsFrom<uint8_t>,  kRunsFrom<uint16_t>, kRunsFrom<uint32_t>, kRunsFrom<uint64_t>,
                                    kRunsFrom<float>,    kRunsFrom<double>,   kRunsFrom<double>};

// Converts a real number or integer. Neither type may be complex.
void ConvertPart(int32_t sourceType, const void* source, int32_t targetType, void* target)
{
    kRuns[sourceType - 1][targetType - 1](source, target, 1);
}

void ConvertToComplex(NumType sourceType, const void* source, NumType targetType, void* target)
{
    int32_t part = ComplexPartType(targetType), size = NumSize(part);
    // If a cS is widened to a cD in place, the 8 bytes of the new real part would cover the old
    // imaginary part at offset 4 before it is read. The zeros also serve as the imaginary part
    // when the source is real.
    uint8_t converted[16] = {};  // source and target may overlap
    if (NumClass(sourceType) == kComplex) {
        int32_t sourcePart = ComplexPartType(sourceType);
        ConvertPart(sourcePart, source, part, converted);
        ConvertPart(sourcePart, static_cast<const uint8_t*>(source) + NumSize(sourcePart), part, converted + size);
    } else {
        ConvertPart(sourceType, source, part, converted);
    }
    std::memcpy(target, converted, size * 2);
}

// Bit 4 may be set as a flag, so 17 to 30 stand for types 1 to 14. The values 15 and 16 pass as
// well, but ConvertNum stops them by their size of 0.
bool IsKnownType(NumTypeWord type) { return (type & 0xFF) >= 1 && (type & 0xFF) <= 30; }

}  // namespace

void ConvertNum(NumTypeWord sourceType, const void* source, NumTypeWord targetType, void* target)
{
    if (!IsKnownType(sourceType) || !IsKnownType(targetType))
        DBG_REPORT(kDAbort, "ConvertNum called with non-numeric");
    if (!source || !target) {
        DBG_REPORT(kDAbort, "ConvertNum called with Empty Data");
        return;
    }
    sourceType &= 15;
    targetType &= 15;
    // The complex target is tested first because ConvertToComplex takes real and complex sources
    // alike. In the branch after it only the source is complex, and its address can be used
    // unchanged since the real part comes first.
    if (!NumSize(sourceType) || !NumSize(targetType))
        DBG_REPORT(kDAbort, "type not yet supported");
    else if (NumClass(targetType) == kComplex)
        ConvertToComplex(NumType(sourceType), source, NumType(targetType), target);
    else if (NumClass(sourceType) == kComplex)
        ConvertPart(ComplexPartType(sourceType), source, targetType, target);
    else
        ConvertPart(sourceType, source, targetType, target);
}

void ConvertNumRun(NumTypeWord sourceType, const void* source, NumTypeWord targetType, void* target, int32_t count)
{
    // Codes without a number type have class 64 and fail this test, so they never index the table;
    // ConvertNum reports them.
    if (NumClass(sourceType) <= kFloat && NumClass(targetType) <= kFloat)
        return kRuns[(sourceType & 15) - 1][(targetType & 15) - 1](source, target, count);
    const auto* from = static_cast<const uint8_t*>(source);
    auto* to = static_cast<uint8_t*>(target);
    for (; count > 0; --count, from += NumSize(sourceType), to += NumSize(targetType))
        ConvertNum(sourceType, from, targetType, to);
}

// External code calls these by name, too.
[[gnu::used]] static const ExportedInline kExported[] = {
    NumClass, NumSize, Min, Max, Abs,
};
