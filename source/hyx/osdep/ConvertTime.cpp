/*
 * Converts a time of whole seconds and a 64-bit fraction into a count of units since an epoch. The
 * time is moved to the epoch and split into sign and absolute value. A Magnitude then scales it
 * without losing bits, its fraction decides the rounding, and WithSign limits the result to 64
 * bits. Errors go to the optional status, and a result is returned all the same.
 */
#include "hyx/osdep/SystemTime.h"
#include <algorithm>
#include <array>
#include <iterator>

namespace fq::hyx::osdep {

namespace {

void Report(OrNull<int32_t*> status, int32_t err)
{
    // The first error stays: a status that is already negative isn't overwritten.
    if (status && *status >= 0)
        *status = err;
}

template <class Entry, size_t N, class Key>
const Entry* Find(const Entry (&table)[N], Key Entry::*key, std::type_identity_t<Key> wanted)
{
    auto found = std::ranges::find(table, wanted, key);
    return found == std::end(table) ? nullptr : found;
}

struct Epoch {
    int32_t year;
    // Added to seconds counted from 1904. It is negative for 1970, which lies after 1904.
    int64_t secondsTo1904;
};
constexpr Epoch kEpochs[] = {{1, 60'052'752'000}, {1601, 9'561'628'800}, {1970, -2'082'844'800}};

struct Unit {
    TimeUnit code;
    // Two factors, because MultiplyBy takes 32 bits and the product may need more, as 10^18 for
    // attoseconds does.
    uint32_t factors[2];  // as parts of a second
    uint32_t seconds;
};
constexpr Unit kUnits[] = {
    {kAttoseconds, {1'000'000'000, 1'000'000'000}, 1},
    {kFemtoseconds, {1'000'000'000, 1'000'000}, 1},
    {kPicoseconds, {1'000'000'000, 1000}, 1},
    {kNanoseconds, {1'000'000'000, 1}, 1},
    {k100Nanoseconds, {10'000'000, 1}, 1},
    {kMicroseconds, {1'000'000, 1}, 1},
    {kMilliseconds, {1000, 1}, 1},
    {kSeconds, {1, 1}, 1},
    {kMinutes, {1, 1}, 60},
    {kHours, {1, 1}, 3600},
    {kDays, {1, 1}, 86400},
};

// The absolute value of a time, wide enough for every time in every unit: four words for whole units and two
// for their fraction.
class Magnitude {
public:
    Magnitude(uint64_t whole, uint64_t fraction)
        : m_words{0, 0, uint32_t(whole >> 32), uint32_t(whole), uint32_t(fraction >> 32), uint32_t(fraction)} {}

    void MultiplyBy(uint32_t factor)
    {
        uint64_t carry = 0;
        // Runs from the lowest word to the highest, so that the carry passes from the fraction
        // into the whole units.
        for (auto word = m_words.rbegin(); word != m_words.rend(); ++word) {
            carry += uint64_t(*word) * factor;
            *word = uint32_t(carry);
            carry >>= 32;
        }
    }
    void DivideBy(uint32_t divisor)
    {
        uint64_t rest = 0;
        for (uint32_t& word : m_words) {
            // The rest is below the divisor, so each quotient fits into 32 bits.
            rest = rest << 32 | word;
            word = uint32_t(rest / divisor);
            rest %= divisor;
        }
        m_words.back() |= rest != 0;  // marks a remainder, so that a value just above a half isn't taken for a half
    }
    uint64_t Fraction() const { return Pair(4); }
    // A count of 2^64 or more becomes UINT64_MAX, which WithSign reports as an overflow.
    uint64_t Whole() const { return Pair(0) ? UINT64_MAX : Pair(2); }

private:
    uint64_t Pair(size_t first) const { return uint64_t(m_words[first]) << 32 | m_words[first + 1]; }

    std::array<uint32_t, 6> m_words;
};

bool RoundsAway(const Magnitude& count, bool negative, TimeRounding rounding, OrNull<int32_t*> status)
{
    constexpr uint64_t kHalf = uint64_t(1) << 63;
    uint64_t fraction = count.Fraction();
    switch (rounding) {
    // A half goes to the even neighbour: 2.5 becomes 2 and 3.5 becomes 4.
    case kRoundToEven: return fraction > kHalf || (fraction == kHalf && (count.Whole() & 1));
    case kRoundToZero: return false;
    // The count has no sign, so adding 1 moves a negative time down: -2.5 rounded up is -2,
    // rounded down -3.
    case kRoundUp: return fraction && !negative;
    case kRoundDown: return fraction && negative;
    default: Report(status, kTimeArgumentErr); return false;
    }
}

int64_t WithSign(uint64_t whole, bool negative, OrNull<int32_t*> status)
{
    // Negative results reach one further, to 2^63, the absolute value of INT64_MIN.
    uint64_t most = uint64_t(INT64_MAX) + negative;
    if (whole > most)
        Report(status, kTimeOverflowErr);
    whole = std::min(whole, most);
    return int64_t(negative ? -whole : whole);
}

}  // namespace

int64_t ConvertTime(const ATime128& time, int32_t epochYear, TimeUnit unitCode, TimeRounding rounding, OrNull<int32_t*> statusInOut)
{
    int64_t seconds = time.GetSeconds();
    uint64_t fraction = time.GetFraction();
    const Epoch* epoch = Find(kEpochs, &Epoch::year, epochYear);
    // With an unknown year the time stays counted from 1904. If the sum overflows, both parts have
    // the same sign, so the sign of the offset selects the limit to return.
    if (!epoch)
        Report(statusInOut, kTimeArgumentErr);
    else if (__builtin_add_overflow(seconds, epoch->secondsTo1904, &seconds))
        return WithSign(UINT64_MAX, epoch->secondsTo1904 < 0, statusInOut);

    bool negative = seconds < 0;
    if (negative) {
        // The fraction counts upwards even for negative times: -2.25 is stored as -3 and 0.75, and
        // becomes 2 and 0.25 here. Without a fraction the seconds are negated as unsigned, which
        // also works for INT64_MIN.
        fraction = -fraction;
        seconds = fraction ? ~seconds : -uint64_t(seconds);
    }
    Magnitude count(uint64_t(seconds), fraction);
    if (const Unit* unit = Find(kUnits, &Unit::code, unitCode)) {
        // Multiplies before it divides, so that the fraction takes part: 90 seconds are 1.5
        // minutes, which kRoundToEven makes 2.
        for (uint32_t factor : unit->factors)
            count.MultiplyBy(factor);
        count.DivideBy(unit->seconds);
    } else {
        Report(statusInOut, kTimeArgumentErr);
    }
    uint64_t whole = count.Whole();
    // UINT64_MAX must not be incremented, as it would wrap to 0 and hide the overflow.
    if (RoundsAway(count, negative, rounding, statusInOut) && whole != UINT64_MAX)
        ++whole;
    return WithSign(whole, negative, statusInOut);
}

}  // namespace fq::hyx::osdep
