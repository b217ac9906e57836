// Called by running code to tell panels that something happened on them.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern "C" {

// Tells everything that waits for activity on the unit's panel, here or on another machine, to check again. Does nothing if
// header is null.
void SignalFPActivity(OrNull<DSHeader*> header);
// Call when a program has read a switch that returns to its old value then. Bit 0 of `modes` is the value that was read, bit 1 the
// old one. The latter is stored in `data`, at the sum of both offsets, where the panel finds it. Returns kArgErr if `switched`,
// the record of the switch's terminal, or `data` is null.
MgErr LatchedBoolTxDataHasBeenRead(DSHeader* header, int32_t element, OrNull<FPDCOStatus*> switched, int32_t offset, int32_t innerOffset, int32_t uid,
                                   OrNull<uint8_t*> data, uint32_t modes, Bool32 mayBeTracked);

}
