/*
 * Performs time stamp arithmetic on untyped pointers, where a type code passed beside each pointer
 * decides how the memory is read or written. Codes that IsNumber accepts are numbers of seconds,
 * which TimeOf or Seconds turns into an ATime128; comparison, addition and subtraction then work
 * on ATime128 values alone. WriteNumber goes the other way and fits the seconds to the target
 * type. No state is kept between calls, so the caller must make sure that code and memory match.
 */
#include "text/times/TimeRoutines.h"
#include "core/DebugStream.h"
#include "text/numbers/NumericSupport.h"
#include <algorithm>
#include <limits>

template <class T> static T Read(const void* number) { return *static_cast<const T*>(number); }
template <class T> static void Write(void* number, T value) { *static_cast<T*>(number) = value; }

// Only the low byte holds the type, so flags above it don't matter here. kTimeStampCode, 84, lies
// outside the range and is never taken for a number.
static bool IsNumber(int16_t type) { return (type & 0xFF) >= 1 && (type & 0xFF) <= 30; }

static ATime128 Seconds(int16_t type, OrNull<const void*> number)
{
    // Stays 0 if ConvertNum stores nothing, because its result isn't checked.
    double seconds = 0;
    ConvertNum(type, number, fD, &seconds);
    return ATime128(seconds);
}

static ATime128 TimeOf(int16_t type, const void* number)
{
    // 64-bit integers bypass Seconds, since a double holds whole numbers exactly only up to 2^53.
    if (type == iQ)
        return ATime128::FromParts(Read<int64_t>(number), 0);
    // Without the limit, 2^63 and above would turn negative in the cast.
    if (type == uQ)
        return ATime128::FromParts(int64_t(std::min(Read<uint64_t>(number), uint64_t(INT64_MAX))), 0);
    const ATime128 time = Seconds(type, number);
    constexpr ATime128 kLastWholeSeconds(0x7FFFFFFF, 0, 0, 0);
    // The negated comparison is true from 2^63 upwards and also for NaN; the sign of the converted
    // time then decides whether the limit applies.
    const bool isTooLarge = type == fX && !(Read<double>(number) < 0x1p63) && time.GetSeconds() > 0;
    return isTooLarge ? kLastWholeSeconds : time;
}

// Writes the seconds, limited to the range of T. Only their low 32 bits are used.
template <class T> static void WriteClamped(void* number, int64_t seconds)
{
    using Limits = std::numeric_limits<T>;
    // The cast comes before the clamping. As int8_t, 300 becomes 127; as uint8_t, -5 becomes 0;
    // but 4294967301, which is 2^32 + 5, becomes 5.
    Write(number, T(std::clamp<int32_t>(int32_t(seconds), Limits::min(), Limits::max())));
}

static void WriteNumber(const ATime128& time, int16_t type, void* number)
{
    const int64_t seconds = time.GetSeconds();
    switch (type) {
    case iB: return WriteClamped<int8_t>(number, seconds);
    case iW: return WriteClamped<int16_t>(number, seconds);
    case uB: return WriteClamped<uint8_t>(number, seconds);
    case uW: return WriteClamped<uint16_t>(number, seconds);
    case iL:
    // Both types share the low 32 bits, so 3000000000 reads back correctly as a uL although it
    // passes through int32_t.
    case uL: return Write(number, int32_t(seconds));
    case iQ: return Write(number, seconds);
    // Times before the epoch become 0, because the target has no negative values.
    case uQ: return Write(number, std::max(seconds, int64_t(0)));
    case fS: return Write(number, float(double(time)));
    case fD:
    case fX: return Write(number, double(time));
    }
    // Reached only by types without a case above; the number then keeps its old contents.
    DBG_REPORT(kDWarn, "Conversion from timestamp to " << int(type) << " type not supported");
}

void ConvertTime(ATime128* time, int16_t numType, void* number, Bool32 toTime)
{
    if (toTime)
        *time = TimeOf(numType, number);
    else
        WriteNumber(*time, numType, number);
}

static ATime128 Operand(int16_t type, const void* value, const char* report)
{
    if (IsNumber(type))
        return TimeOf(type, value);
    if (type == kTimeStampCode)
        return Read<ATime128>(value);
    // The value isn't read if its type is unsupported, since its size isn't known. A default time
    // takes part in the comparison instead.
    DBG_REPORT(kDWarn, report);
    return ATime128();
}

int32_t CmpTime(int16_t xType, const void* x, int16_t yType, const void* y)
{
    const ATime128 first = Operand(xType, x, "Bad xtype in CmpTime");
    const ATime128 second = Operand(yType, y, "Bad ytype in CmpTime");
    return (first > second) - (first < second);
}

// The sum is complete before it is stored, so sum may point to the same object as time.
void AddAbsTime(const ATime128* time, int16_t numType, OrNull<const void*> seconds, ATime128* sum) { *sum = *time + Seconds(numType, seconds); }

void SubAbsTime(const ATime128* time, int16_t type, const void* subtrahend, void* difference)
{
    // The type also decides how much is written: an ATime128 after subtracting a number, a double
    // otherwise. The caller must provide room to match.
    if (IsNumber(type))
        Write(difference, *time - Seconds(type, subtrahend));
    else
        Write(difference, double(*time - Read<ATime128>(subtrahend)));
}
