// A wait that other threads can stop, as for the clumps of a unit.
#pragma once
#include "core/signals/Occurrence.h"

// Does what OnOccurrenceWithTimeout does. To stop the wait, another thread sets the mark to 1 and then fires the
// handler. If the mark is already set when the handler is armed, the handler fires at once. With a null mark the wait
// can't be stopped. Don't read the mark after the handler has fired: the waiting code may already have freed it.
MgErr OnOccurrenceOrStop(uint32_t handler, bool reset, OrNull<const uint8_t*> stopMarkToKeep, int32_t timeoutMs = -1);
