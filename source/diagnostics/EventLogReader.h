// Reads the recorded events one by one, for the execution-trace tool.
#pragma once
#include "core/Int32Array.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

// Returns 1 and the next event, or 0 if there are no more events or recording is still on. After 0 all
// outputs are 0, and the next call starts with the first event, as a call with restart does. Each output may
// be null.
// The time stamp counts ticks of fqTimestamp64. threadIndex is -1 if the task isn't known. data receives
// dataWords words and a 0 after them; the array is enlarged if it is too small.
OUTSIDE_API extern "C" int32_t EventLoggingEnumLogEntry(Bool32 restart, OrNull<uint32_t*> eventId, OrNull<uint32_t*> timeHigh, OrNull<uint32_t*> timeLow,
                                                        OrNull<int32_t*> threadIndex, OrNull<uint32_t*> dataWords, OrNull<Int32ArrayHandle> data);
