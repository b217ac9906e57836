// The border between the engine and compiled program code. CompiledCode.h says the same to that code.
// r29 holds the data space, r28 the address of the slice counter, r27 (and r3) the queue element,
// r26 the argument word; r2 and r13 belong to the system and are never touched.
#pragma once
#include "platform/OutsideApi.h"
#include <cstdint>

struct DSHeader;
struct QElement;

extern "C" {

// Runs program code from the resume point on. The result is where it wants to be resumed, or null when the
// clump is done.
// The code that runs finds argument in a register. The engine gives 0.
void* EnterClumpCode(void* resumePoint, DSHeader* dataSpace, int32_t* sliceCounter, QElement* clump, uint32_t argument);

// Start and end of program code that is called like a C function. It saves its return address in its
// caller's link-save word and calls the first with the argument word's value in r11; it ends by jumping to
// the second, with its result in r3.
void StdKQEntryHelper();
void StdKQExitHelper();

// Called by a clump that runs on EnterClumpCode's frame: runs procedure 0 of the data space's table, whose
// result becomes the clump's.
void* Skidoodle(uint32_t argument);

// The callee-saved floating-point registers, around what may unwind through program code.
void SaveFR14ToFR31(double buffer[18]);
void RestoreFR14ToFR31(const double buffer[18]);

// The engine's atomic operations as routines that program code can be given the address of. Each returns
// the previous value, the third whether it stored.
OUTSIDE_API int32_t AtomicClearWord(int32_t* word);
OUTSIDE_API int32_t AtomicTestAndSet(int32_t* word);
OUTSIDE_API int32_t AtomicCompareAndSwap32(int32_t expected, int32_t newValue, int32_t* word);

// Rounds as the processor is set to; below 0 gives 0, NaN and what is too large 0xFFFFFFFF.
uint32_t PPCAsmF64ToU32(double value);

}
