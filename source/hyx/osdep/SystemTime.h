// The library's clocks and its conversion of times to counts.
#pragma once
#include "core/JQGuid.h"
#include "core/times/Clock.h"

namespace fq::hyx::osdep {

// The high-resolution counter, for intervals.
class CallQPC {
public:
    static constexpr uint32_t k_FILETIME = 100;  // nanoseconds in the unit of file times

    CallQPC();
    uint64_t now(uint32_t nanosecondsInUnit) const;  // 1 to 1000000000

private:
    uint64_t m_frequency;
};

ATime128 CurrentSystemTime();

// A new GUID, made of the time and the machine's network address. No two calls give the same one.
void MakeGUID(JQGuidType* guid);

enum TimeUnit : uint32_t {  // 0x36CAD7C9 plus the decimal exponent, then whole seconds
    kAttoseconds = 0x36CAD7B7,
    kFemtoseconds = 0x36CAD7BA,
    kPicoseconds = 0x36CAD7BD,
    kNanoseconds = 0x36CAD7C0,
    k100Nanoseconds = 0x36CAD7C2,
    kMicroseconds = 0x36CAD7C3,
    kMilliseconds = 0x36CAD7C6,
    kSeconds = 0x36CAD7C9,
    kMinutes = 0x36CAD7CB,
    kHours = 0x36CAD7CD,
    kDays = 0x36CAD7CF,
};
enum TimeRounding : int32_t {
    kRoundToEven = 1,  // to the nearest, a half to the even neighbour
    kRoundToZero = 2,
    kRoundUp = 3,
    kRoundDown = 4,
};
constexpr int32_t kTimeArgumentErr = -50003;
constexpr int32_t kTimeOverflowErr = -50175;

// Units since 1 January of the epoch year, which is 1, 1601 or 1970. The status may be null; one
// that is already negative is kept.
// kTimeArgumentErr: an epoch, unit or rounding not listed here; 1904, seconds and kRoundToZero take its place.
// kTimeOverflowErr: the count needs more than 64 bits; the result is the nearest that doesn't.
// epochYear: 1, 1601 or 1970. The count begins on its 1 January. Any other year is an error.
int64_t ConvertTime(const ATime128& time, int32_t epochYear, TimeUnit unit, TimeRounding rounding, OrNull<int32_t*> statusInOut = nullptr);

}  // namespace fq::hyx::osdep
