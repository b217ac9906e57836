#include "exec/ClumpCode.h"
#include "core/threads/Atomic.h"

int32_t AtomicClearWord(int32_t* word) { return AtomicExchangeClear(word); }
int32_t AtomicTestAndSet(int32_t* word) { return AtomicExchangeSet(word); }

int32_t AtomicCompareAndSwap32(int32_t expected, int32_t newValue, int32_t* word)
{
    return AtomicCompareExchange(expected, newValue, word);
}

// The processor converts to signed integers only.
static uint32_t ToSigned(double value)
{
    union { double stored; uint32_t words[2]; } result;
    __asm__("fctiw %0, %1" : "=d"(result.stored) : "d"(value));
    return result.words[1];
}

uint32_t PPCAsmF64ToU32(double value)
{
    constexpr double kTwoTo31 = 2147483648.0, kTwoTo32 = 4294967296.0;
    if (value < 0.0)
        return 0;
    if (!(value < kTwoTo32))  // NaN too
        return 0xFFFFFFFF;
    return value < kTwoTo31 ? ToSigned(value) : ToSigned(value - kTwoTo31) + 0x80000000;
}
