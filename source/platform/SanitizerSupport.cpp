// The sanitizer's library needs an 8-byte compare-and-swap, which this processor lacks.
#ifdef __SANITIZE_ADDRESS__
#include <cstdint>

// The label gives this function the symbol that calls of the 8-byte builtin are linked to.
extern "C" __attribute__((no_sanitize("address", "undefined")))
uint64_t EightByteCompareAndSwap(volatile uint64_t* word, uint64_t expected, uint64_t value)
    __asm__("__sync_val_compare_and_swap_8");

uint64_t EightByteCompareAndSwap(volatile uint64_t* word, uint64_t expected, uint64_t value)
{
    // One lock serves all words, so calls exclude each other even if their words differ.
    static volatile char lock;
    while (__atomic_test_and_set(&lock, __ATOMIC_ACQUIRE)) {
    }
    uint64_t old = *word;
    if (old == expected)
        *word = value;
    __atomic_clear(&lock, __ATOMIC_RELEASE);
    return old;
}
#endif
