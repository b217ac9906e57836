// Limits for data that are still to be read or copied: how deeply they may nest, because each level takes stack, and
// how much memory their default values may take.
#pragma once
#include "types/core/descriptors/TDImp.h"
#include <algorithm>

// Copying, comparing, releasing, writing and reading data recurse one level for each variant, and for each array and
// cluster around variants. The smallest stack has room for this many levels, even of the most expensive operation,
// writing XML.
constexpr int32_t kMaxDataLevels = 100;
// For the content of a variant. Reading takes one further level for the variant itself and one for the innermost
// value.
constexpr int32_t kMaxLevelsInVariant = kMaxDataLevels - 2;

// For types inside types, whatever form they are read from. Programs need far fewer levels. All walks through types
// rely on the limit, because a few bytes can describe a type that nests without end.
constexpr int32_t kMaxTypeLevels = 100;

// Returns 0 if there are no variants. An empty variant counts as one level.
int32_t LevelsOfVariants(const TDImp& type, const void* datum);

// Returns the number of bytes that the default value of a type holds in its handles. Strings and arrays of a bounded
// or fixed size have their full room from the start.
double RoomHeldByDefault(const TDImp& type);
inline double RoomOfDefaultValue(const TDImp& type) { return type.DataSizeCore(nullptr) + RoomHeldByDefault(type); }

// Limits the memory that is allocated for data before they are read. All data of one input share the limit.
class RoomForData {
public:
    // This much is granted without checking whether the input has enough data to need it.
    static constexpr double kUnchecked = 0x4000000;

    explicit RoomForData(uint32_t inputSize) : m_limit(std::max(kUnchecked, kLargestGrowth * inputSize)) {}
    [[nodiscard]] bool Take(double bytes) { return (m_taken += bytes) <= m_limit; }

    // Returns whether `bytes` is more than data without a bounded or fixed size can need if the input has `inputLeft`
    // bytes left. A few damaged bytes can ask for any amount of memory, so check that the data really exist before
    // allocating this much.
    static bool IsMuch(double bytes, uint32_t inputLeft)
    {
        constexpr double kSmall = 0x4000;
        return bytes > kSmall && bytes > kLargestGrowth * inputLeft;
    }

private:
    // Data in memory take at most this many times the bytes that they take in the input. The worst cases are single
    // bytes at the largest alignment, and single bytes that each have a string of their own.
    static constexpr double kLargestGrowth = 16;

    const double m_limit;
    double m_taken = 0;
};
