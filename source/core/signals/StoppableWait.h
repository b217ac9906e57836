// The wait of who may be stopped meanwhile, as the clumps of a unit are.
#pragma once
#include "core/signals/Occurrence.h"

// As OnOccurrenceWithTimeout. Who stops him sets his mark to 1, and then fires the handler: a mark that was set before the handler was armed fires
// it at once. Null: nobody does. Don't look at the mark afterwards: who waited may have gone on by then, and his memory with him.
MgErr OnOccurrenceOrStop(uint32_t handler, bool reset, OrNull<const uint8_t*> stopMarkToKeep, int32_t timeoutMs = -1);
