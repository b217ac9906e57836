// The library's clocks, and the conversion of times to counts of a unit.
#pragma once
#include "core/JQGuid.h"
#include "core/times/Clock.h"

namespace fq::hyx::osdep {

// The high-resolution counter, for measuring intervals.
class CallQPC {
public:
    static constexpr uint32_t k_FILETIME = 100;  // one unit of file times is 100 nanoseconds

    CallQPC();
    uint64_t now(uint32_t nanosecondsInUnit) const;  // nanosecondsInUnit: 1 to 1000000000

private:
    uint64_t m_frequency;
};

ATime128 CurrentSystemTime();

// Makes a new GUID from the time and the machine's network address. Each call gives a different one.
void MakeGUID(JQGuidType* guid);

// Up to kSeconds a value is 0x36CAD7C9 plus the decimal exponent of the unit in seconds.
enum TimeUnit : uint32_t {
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
    kRoundToEven = 1,  // to the nearest; a half is rounded to the even neighbour
    kRoundToZero = 2,
    kRoundUp = 3,
    kRoundDown = 4,
};
constexpr int32_t kTimeArgumentErr = -50003;
constexpr int32_t kTimeOverflowErr = -50175;

// Returns the number of units since 1 January of epochYear, which must be 1, 1601 or 1970. status may be
// null. If *status is already negative, it is unchanged.
// Sets kTimeArgumentErr for any other epoch, unit or rounding, and uses 1904, seconds and kRoundToZero in its
// place.
// Sets kTimeOverflowErr if the count needs more than 64 bits, and returns the nearest value that fits.
int64_t ConvertTime(const ATime128& time, int32_t epochYear, TimeUnit unit, TimeRounding rounding, OrNull<int32_t*> statusInOut = nullptr);

}  // namespace fq::hyx::osdep
