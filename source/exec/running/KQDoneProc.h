// What the main thread does at the end of a run. Execution threads post application events for it.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"

// Call when a unit that was started by itself has finished. Starts it again if it runs freely;
// otherwise makes it idle.
void KQDoneProc(DataSpace* dataSpace);
// The log has the end of each run. A clean-up procedure calls this if it has already told the user, and the log, that the run has ended.
void EndOfRunIsTold();

class IKQErrorNotifyModifyString;

// Sent when compiled code has stopped at an error. Ignored if the data space was taken by another
// caller since then.
struct KQErrorStop {
    DataSpace* dataSpace;
    Gexon* unit;  // the unit in which the error occurred
    int32_t node;
    MgErr error;
    uint32_t callCounter;                  // the data space's call counter at the time of the error
    IKQErrorNotifyModifyString* modifier;  // may be null
};
void KQErrorStopEventProc(const KQErrorStop& stop);
