#include "exec/ClumpCode.h"
#include "core/FloatingPointSupport.h"
#include "core/threads/Atomic.h"

int32_t AtomicClearWord(int32_t* word) { return AtomicExchangeClear(word); }
int32_t AtomicTestAndSet(int32_t* word) { return AtomicExchangeSet(word); }

int32_t AtomicCompareAndSwap32(int32_t expected, int32_t newValue, int32_t* word)
{
    return AtomicCompareExchange(expected, newValue, word);
}

uint32_t PPCAsmF64ToU32(double value) { return Float64ToUInt32(value); }
