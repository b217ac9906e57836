/*
 * Converts 128-bit fixed-point times to and from double and does their arithmetic. Sums and
 * differences treat seconds and fraction as two unsigned 64-bit halves, joined by a carry or a
 * borrow, so they wrap. Conversions work on the size of a number and restore its sign afterwards.
 */
#include "core/times/Clock.h"
#include <algorithm>
#include <cmath>

static constexpr ATime128 kLargestTime(0x7FFFFFFF, ~0u, ~0u, ~0u);
static constexpr ATime128 kSmallestTime(0x80000000, 0, 0, 0);

ATime128::ATime128(double seconds)
{
    const double size = std::fabs(seconds);
    // Written as a negation so that NaN, which fails the comparison, is caught here before the
    // cast to int64_t.
    if (!(size < 0x1p63)) {
        *this = std::signbit(seconds) ? kSmallestTime : kLargestTime;
        return;
    }
    const int64_t whole = int64_t(size);
    const ATime128 t = FromParts(whole, uint64_t((size - double(whole)) * 0x1p64));
    *this = std::signbit(seconds) ? ATime128() - t : t;
}

ATime128::ATime128(double seconds, double fraction) : ATime128(ATime128(seconds) + ATime128(fraction)) {}

ATime128::operator double() const
{
    // The smallest time is its own negative when the subtraction wraps, so without this exception
    // the call would never end.
    if (m_secondsHigh < 0 && *this != kSmallestTime)
        return -double(ATime128() - *this);
    const double fraction = std::fma(m_fractionHigh, 0x1p-32, m_fractionLow * 0x1p-64);
    return std::fma(m_secondsHigh, 0x1p32, m_secondsLow + fraction);
}

void ATime128::Get(OrNull<int32_t*> secondsHigh, OrNull<uint32_t*> secondsLow, OrNull<uint32_t*> fractionHigh, OrNull<uint32_t*> fractionLow) const
{
    if (secondsHigh)
        *secondsHigh = m_secondsHigh;
    if (secondsLow)
        *secondsLow = m_secondsLow;
    if (fractionHigh)
        *fractionHigh = m_fractionHigh;
    if (fractionLow)
        *fractionLow = m_fractionLow;
}

ATime128& ATime128::operator+=(const ATime128& other)
{
    const uint64_t fraction = GetFraction() + other.GetFraction();
    // A sum that wrapped is smaller than either summand: 0.75 + 0.5 leaves 0.25, less than 0.5, so
    // 1 is carried.
    const uint64_t carry = fraction < other.GetFraction();
    return *this = FromParts(int64_t(uint64_t(GetSeconds()) + uint64_t(other.GetSeconds()) + carry), fraction);
}

ATime128& ATime128::operator-=(const ATime128& other)
{
    const uint64_t borrow = GetFraction() < other.GetFraction();
    return *this = FromParts(int64_t(uint64_t(GetSeconds()) - uint64_t(other.GetSeconds()) - borrow),
                             GetFraction() - other.GetFraction());
}

double ATime128WholeSeconds(const ATime128& t) { return double(t.GetSeconds()); }

double ATime128FractionAsDouble(const ATime128& t)
{
    return std::min(double(t.GetFraction()) * 0x1p-64, 1 - 0x1p-53);  // limited, so that rounding never gives 1
}

ATime128 FileTimeToATime128(uint32_t ticksHigh, uint32_t ticksLow)
{
    // The seconds part holds the tick count here, so the division by 1e7 turns ticks into seconds.
    const ATime128 ticks = ATime128(ticksHigh, ticksLow, 0, 0) - k_1904FileTime;
    return ATime128(double(ticks.GetSeconds()) / 1e7);
}

int32_t PinToParsedTimeRange(ATime128* timeInOut)
{
    const ATime128 pinned = std::clamp(*timeInOut, kMinParsedTime, kMaxParsedTime);
    const bool moved = pinned != *timeInOut;
    *timeInOut = pinned;
    return moved;
}
