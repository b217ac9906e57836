// Called by compiled code before and after operations on dynamic data.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"

enum DynamicDataFlags : int32_t { kFirstIsArray = 1, kSecondIsArray = 2, kCheckIntervals = 4 };
FLAGS(DynamicDataFlags)
constexpr MgErr kIntervalMismatchErr = -1802;

// Each operand is a waveform of doubles or, if the flags say so, the address of the handle of an array of them. The
// result is an array if either operand is one. With kCheckIntervals, this only checks that the waveforms to be
// combined have the same interval, to six digits. Otherwise, if `first` is a single waveform, it copies the waveforms
// of `second` to the result.
MgErr PrimitiveDDTFixup(void* first, void* second, void* result, DynamicDataFlags flags);
