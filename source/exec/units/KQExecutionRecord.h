// The data about the execution of one program unit. The unit owns them, and the main thread changes
// them.
#pragma once
#include "components/Forward.h"
#include "context/IKQExecutionState.h"
#include "context/KQTypes.h"
#include "exec/dataspace/AlignedBlock.h"

struct KQExecutionRecord {
    AlignedBlock* codeBlock = nullptr;  // an original unit owns it; clones only refer to it
    DataSpace* dataBlock = nullptr;     // the first data space in the unit's chain
    KQTypes kqType = KQTypes(0);
    Gexon* ownerKQ = nullptr;
    KQExecState execState = kKQBad;  // the low four bits are a KQExecState
    bool freeRun = false;            // the unit starts again whenever it has finished
    int16_t reservedCount = 0;
    int16_t reservedCount2 = 0;  // counted separately; the unit's reservations are the sum of both
    bool compiledForDifferentCodeID = false;
};
