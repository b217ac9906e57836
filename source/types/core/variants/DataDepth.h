// What data ask of the machine before they are there: levels of the stack, and memory for default values.
#pragma once
#include "types/core/descriptors/TDImp.h"
#include <algorithm>

// Everything that copies, compares, releases, writes or reads data goes down one level for each variant, and for each array
// and cluster around variants. So many the smallest stack carries, also where a level costs most: as XML.
constexpr int32_t kMaxDataLevels = 100;
// In a variant. Reading takes one level for the variant itself and one for the innermost value.
constexpr int32_t kMaxLevelsInVariant = kMaxDataLevels - 2;

// Of types in types, in whatever form they are read. Far more than programs have; everything that walks through a type
// relies on it, and a few bytes can describe one without end.
constexpr int32_t kMaxTypeLevels = 100;

int32_t LevelsOfVariants(const TDImp& type, const void* datum);  // 0 without any; an empty variant is one

// The bytes that a datum holds with its default value: bounded and fixed texts and arrays have their room from the start.
double RoomHeldByDefault(const TDImp& type);
inline double RoomOfDefaultValue(const TDImp& type) { return type.DataSizeCore(nullptr) + RoomHeldByDefault(type); }

// Memory that is made for data before they are read. All data of one input share it.
class RoomForData {
public:
    static constexpr double kUnchecked = 0x4000000;  // so much is given to data whose input does not show that they need it

    explicit RoomForData(uint32_t inputSize) : m_limit(std::max(kUnchecked, kLargestGrowth * inputSize)) {}
    [[nodiscard]] bool Take(double bytes) { return (m_taken += bytes) <= m_limit; }

    // More than data from so many bytes can need, unless they have a bounded or fixed size: a few bytes can ask for any memory. Who would make
    // it looks first whether the data are there at all.
    static bool IsMuch(double bytes, uint32_t inputLeft)
    {
        constexpr double kSmall = 0x4000;
        return bytes > kSmall && bytes > kLargestGrowth * inputLeft;
    }

private:
    // Data lie in at most so many times the bytes of the input: single bytes, each at the largest alignment, or in a text of its own.
    static constexpr double kLargestGrowth = 16;

    const double m_limit;
    double m_taken = 0;
};
