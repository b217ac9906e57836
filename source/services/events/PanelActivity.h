// Running code tells panels that something happened on them.
#pragma once
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DSHeader.h"

// Of a switch that goes back when the program has read it. The panel's side keeps it.
struct BoolLatch {
    uint8_t isRead;
    uint8_t isPending;
    uint8_t needsUpdate;
    uint8_t reserved;
    ThMutex lock;
};
static_assert(sizeof(BoolLatch) == 8);

extern "C" {

// Whoever waits for something to happen on the unit's panel, here or on another machine, looks again. Null: nothing to do
void SignalFPActivity(OrNull<DSHeader*> header);
// Modes: the value that the program has read, and the one that the switch goes back to, in bits 0 and 1. That one is stored in the
// data, at the sum of the offsets. kArgErr: no latch, or no data
// modes: bit 0 is what the program has read, bit 1 what the switch goes back to.
MgErr LatchedBoolTxDataHasBeenRead(DSHeader* header, int32_t element, BoolLatch* latch, int32_t offset, int32_t innerOffset, int32_t uid,
                                   uint8_t* data, uint32_t modes, Bool32 mayBeTracked);

}
