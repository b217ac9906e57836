// What compiled code does around operations on dynamic data.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"

enum DynamicDataFlags : int32_t { kFirstIsArray = 1, kSecondIsArray = 2, kCheckIntervals = 4 };
FLAGS(DynamicDataFlags)
constexpr MgErr kIntervalMismatchErr = -1802;

// Operands are a waveform of doubles or the handle of an array of them; the result is an array if one of them is. To check,
// the waveforms that meet must have the same interval, to six digits. Otherwise the waveforms of the second operand go into
// the result, if the first is a single one.
// first: a waveform of doubles or, where the flags say so, the address of the handle of an array of them.
MgErr PrimitiveDDTFixup(void* first, void* second, void* result, DynamicDataFlags flags);
