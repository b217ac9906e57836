// Called by running code to tell panels that something happened on them.
#pragma once
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DSHeader.h"

// The state of a switch that returns to its old value when the program has read it. The panel's side owns this record.
struct BoolLatch {
    uint8_t isRead;
    uint8_t isPending;
    uint8_t needsUpdate;
    uint8_t reserved;
    ThMutex lock;
};
static_assert(sizeof(BoolLatch) == 8);

extern "C" {

// Tells everything that waits for activity on the unit's panel, here or on another machine, to check again. Does nothing if
// header is null.
void SignalFPActivity(OrNull<DSHeader*> header);
// Call when a program has read a switch. Bit 0 of `modes` is the value that was read, bit 1 the value that the switch
// returns to. The latter is stored in `data`, at the sum of both offsets. Returns kArgErr if there is no latch or no data.
MgErr LatchedBoolTxDataHasBeenRead(DSHeader* header, int32_t element, BoolLatch* latch, int32_t offset, int32_t innerOffset, int32_t uid,
                                   uint8_t* data, uint32_t modes, Bool32 mayBeTracked);

}
