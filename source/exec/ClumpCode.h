// The interface between the engine and compiled program code. CompiledCode.h describes it for that
// code.
// Register r29 holds the data space, r28 the address of the slice counter, r27 (and r3) the queue
// element, and r26 the argument word. r2 and r13 belong to the operating system and are never
// changed.
#pragma once
#include "platform/OutsideApi.h"
#include <cstdint>

struct DSHeader;
struct QElement;

extern "C" {

// Runs program code from the resume point. Returns the point where the code wants to be resumed, or
// null when the clump has finished. The program code finds argument in r26; the engine passes 0.
void* EnterClumpCode(void* resumePoint, DSHeader* dataSpace, int32_t* sliceCounter, QElement* clump, uint32_t argument);

// Start and end of program code that is called like a C function. The code saves its return address
// in its caller's link-save word and calls StdKQEntryHelper with the argument word's value in r11.
// It ends by jumping to StdKQExitHelper, with its result in r3.
void StdKQEntryHelper();
void StdKQExitHelper();

// Call from a clump that runs on EnterClumpCode's stack frame. Runs procedure 0 of the data space's
// table, whose result becomes the clump's result.
void* Skidoodle(uint32_t argument);

// Save and restore the callee-saved floating-point registers, around calls that may unwind the
// stack through program code.
void SaveFR14ToFR31(double buffer[18]);
void RestoreFR14ToFR31(const double buffer[18]);

// The engine's atomic operations as functions whose address can be passed to program code.
// AtomicClearWord and AtomicTestAndSet return the previous value; AtomicCompareAndSwap32 returns
// whether it has stored the new one.
OUTSIDE_API int32_t AtomicClearWord(int32_t* word);
OUTSIDE_API int32_t AtomicTestAndSet(int32_t* word);
OUTSIDE_API int32_t AtomicCompareAndSwap32(int32_t expected, int32_t newValue, int32_t* word);

// Rounds in the processor's present rounding mode. Negative values give 0; NaN and values that are
// too large give 0xFFFFFFFF.
uint32_t PPCAsmF64ToU32(double value);

}
