// Reads the recorded events one after the other, for the execution-trace tool.
#pragma once
#include "core/Int32Array.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

// 1: here is the next event. 0: there is none (any more), also while events are being recorded; all outputs are 0
// then, and the next call begins with the first event again, as one with restart does. Each output may be null. The
// time stamp counts the ticks of fqTimestamp64. threadIndex is -1 for a task that is not known; dataWords words of
// data stand in the array, which is grown when it is too small, and behind them a 0.
OUTSIDE_API extern "C" int32_t EventLoggingEnumLogEntry(Bool32 restart, OrNull<uint32_t*> eventId, OrNull<uint32_t*> timeHigh, OrNull<uint32_t*> timeLow,
                                                        OrNull<int32_t*> threadIndex, OrNull<uint32_t*> dataWords, OrNull<Int32ArrayHandle> data);
