// What is known of one program unit's execution. The unit owns it, and the main thread changes it.
#pragma once
#include "components/Forward.h"
#include "context/IKQExecutionState.h"
#include "context/KQTypes.h"
#include "exec/dataspace/AlignedBlock.h"

struct KQExecutionRecord {
    AlignedBlock* codeBlock = nullptr;  // an original's own; raw in clones
    DataSpace* dataBlock = nullptr;     // the first of its chain
    KQTypes kqType = KQTypes(0);
    Gexon* ownerKQ = nullptr;
    KQExecState execState = kKQBad;     // the low four bits are a KQExecState
    bool freeRun = false;               // it starts again whenever it has finished
    int16_t reservedCount = 0;
    int16_t reservedCount2 = 0;         // counted beside the first; the sum is what is asked for
    bool compiledForDifferentCodeID = false;
};
