// Absolute time, the time stamp of the whole engine, and its clocks.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <compare>

// A time on the clock of MilliSecs, which wraps every 49 days.
using ClockTime = uint32_t;

// Seconds since 1904-01-01 00:00:00 UTC as a signed fixed-point number with 64 bits on either side of the
// point, most significant word first. The fraction is never negative: 0.25 s before the epoch is -1 and 0.75.
// Files, peers and compiled programs use this same memory layout.
class ATime128 {
public:
    constexpr ATime128() = default;
    constexpr ATime128(uint32_t secondsHigh, uint32_t secondsLow, uint32_t fractionHigh, uint32_t fractionLow)
        : m_secondsHigh(int32_t(secondsHigh)), m_secondsLow(secondsLow), m_fractionHigh(fractionHigh),
          m_fractionLow(fractionLow)
    {
    }
    constexpr explicit ATime128(int32_t seconds) : ATime128(FromParts(seconds, 0)) {}
    // Infinities, NaN and values outside the range give the smallest or the largest time.
    explicit ATime128(double seconds);
    ATime128(double seconds, double fraction);  // seconds plus fraction
    // fraction is in units of 2^-64 seconds.
    static constexpr ATime128 FromParts(int64_t seconds, uint64_t fraction)
    {
        return ATime128(uint32_t(uint64_t(seconds) >> 32), uint32_t(seconds), uint32_t(fraction >> 32),
                        uint32_t(fraction));
    }

    explicit operator double() const;
    constexpr int64_t GetSeconds() const
    {
        return int64_t(uint64_t(uint32_t(m_secondsHigh)) << 32 | m_secondsLow);
    }
    constexpr uint64_t GetFraction() const { return uint64_t(m_fractionHigh) << 32 | m_fractionLow; }
    constexpr uint32_t GetSeconds32() const { return m_secondsLow; }  // the seconds count that older interfaces use
    constexpr void SetFraction(uint64_t fraction) { *this = FromParts(GetSeconds(), fraction); }
    void Get(OrNull<int32_t*> secondsHigh, OrNull<uint32_t*> secondsLow, OrNull<uint32_t*> fractionHigh, OrNull<uint32_t*> fractionLow) const;

    ATime128& operator+=(const ATime128& other);  // wraps
    ATime128& operator-=(const ATime128& other);
    friend ATime128 operator+(ATime128 a, const ATime128& b) { return a += b; }
    friend ATime128 operator-(ATime128 a, const ATime128& b) { return a -= b; }
    friend constexpr auto operator<=>(const ATime128&, const ATime128&) = default;

private:
    int32_t m_secondsHigh = 0;  // the most significant word comes first, so comparing the words in order compares the times
    uint32_t m_secondsLow = 0;
    uint32_t m_fractionHigh = 0;
    uint32_t m_fractionLow = 0;
};
static_assert(sizeof(ATime128) == 16);

inline bool ATimeIsLess(const ATime128& a, const ATime128& b) { return a < b; }
inline bool ATimeIsEqual(const ATime128& a, const ATime128& b) { return a == b; }
CPP_API double ATime128WholeSeconds(const ATime128& t);
double ATime128FractionAsDouble(const ATime128& t);  // at least 0, less than 1

inline constexpr ATime128 k1970Time = ATime128::FromParts(2'082'844'800, 0);
inline constexpr ATime128 k2037Time = ATime128::FromParts(4'228'765'200, 0);  // 2038-01-01 01:00:00
inline constexpr ATime128 kMinParsedTime = ATime128::FromParts(-9'593'251'200, 0);  // 1600-01-01
inline constexpr ATime128 kMaxParsedTime = ATime128::FromParts(34'618'060'800, 0);  // 3001-01-01
// The epoch in 100-nanosecond ticks since 1601-01-01, the unit of file times of other systems.
inline constexpr ATime128 k_1904FileTime = ATime128::FromParts(95'616'288'000'000'000, 0);

CPP_API ATime128 FileTimeToATime128(uint32_t ticksHigh, uint32_t ticksLow);  // 100 nanoseconds each, since 1601
// Moves a time outside the range that can be read from text to the nearest limit. Returns 1 if the time was moved.
int32_t PinToParsedTimeRange(ATime128* timeInOut);

// Convert between seconds since 1904 and seconds since 1970. Both counts wrap.
constexpr uint32_t StdToT(uint32_t secondsSince1904) { return secondsSince1904 - k1970Time.GetSeconds32(); }
constexpr uint32_t TToStd(uint32_t secondsSince1970) { return secondsSince1970 + k1970Time.GetSeconds32(); }

// Clocks. Any thread may call these functions.

struct SecsAndMillis {
    uint32_t seconds;
    uint16_t millis;  // 0 to 999
};

void GetCurrentATime128(ATime128* now);  // 0 when the clock cannot be read
void GetFloat64Time(double* now);
uint32_t TimeInSecs();  // the seconds count, rounded; it wraps in 2040
void GetCurrentSecsAndMillis(SecsAndMillis* now);

uint32_t MilliSecs();  // milliseconds since some time before start-up; wraps every 49 days
// Returns a - b, correct also if the clock has wrapped in between: positive if a is later.
constexpr int32_t MillisecCmp(ClockTime a, ClockTime b) { return int32_t(a - b); }
