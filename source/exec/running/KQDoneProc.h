// What follows the end of a run, on the main thread. Execution threads post application events for it.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"

// The unit that was started by itself has finished: it starts again if it runs freely, else it becomes idle.
void KQDoneProc(DataSpace* dataSpace);

class IKQErrorNotifyModifyString;

// Compiled code has stopped at an error. The event is current while the data space has not been taken again since.
struct KQErrorStop {
    DataSpace* dataSpace;
    Gexon* unit;                           // where the error came up
    int32_t node;
    MgErr error;
    uint32_t callCounter;                  // of the data space, at the time
    IKQErrorNotifyModifyString* modifier;  // may be null
};
void KQErrorStopEventProc(const KQErrorStop& stop);
