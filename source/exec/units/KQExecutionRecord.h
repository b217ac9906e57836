// How one program unit stands in its execution: its state, its code and its data. The unit owns it and what it names.
#pragma once
#include "exec/dataspace/AlignedBlock.h"
#include "headless/interfaces/Forward.h"

struct KQExecutionRecord {
    AlignedBlock* codeBlock = nullptr;  // an original's own; raw in clones
    DataSpace* dataBlock = nullptr;     // the first of its chain
    int16_t kqType = 0;
    Gexon* ownerKQ = nullptr;
    uint32_t execState = 0;             // the low four bits are a KQExecState
    bool freeRun = false;
    int16_t reservedCount = 0;
    int16_t reservedCount2 = 0;         // counted beside the first; the sum is what is asked for
    bool compiledForDifferentCodeID = false;

    void SetKQExecState(uint32_t state, bool notify) { execState = (execState & ~15u) | state; }
};
