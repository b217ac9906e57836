// The part of a unit's code whose results are the same in all its runs. It runs once, after the
// unit was reserved.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern int32_t gRunKQInvariantCodeEnabled;

// Returns true if there is nothing to wait for. Otherwise the code is running, perhaps for another reservation: call KQInvariantCodeDone until it
// has ended.
bool KQRunInvariantCode(DataSpace* dataSpace);
bool KQInvariantCodeDone(DataSpace* dataSpace);
void ForgetInvariantResults(DSHeader* header);  // call when the data space gets its first reservation: its code has to run again
// Whether code that the calling thread has waited for was stopped. Then units that need its results mustn't run. Set to false before they are
// reserved, and look afterwards.
extern thread_local bool tWasInvariantCodeStopped;

// Create one while a run gets ready, which may take long if units that it calls have such code. If the run is stopped meanwhile, it mustn't begin.
class StartingRun {
public:
    explicit StartingRun(const DataSpace* dataSpace);
    ~StartingRun();
    StartingRun(const StartingRun&) = delete;
    StartingRun& operator=(const StartingRun&) = delete;

    bool WasStopped() const;
    static void Stop(const DataSpace* dataSpace);  // does nothing if no run of the data space is getting ready

private:
    const DataSpace* const m_dataSpace;
    bool m_wasStopped = false;
    StartingRun* m_next;
};

DataSpace* GetInvariantDataSpace();         // the data space whose invariant code started last and is still running, or null
DataSpace* GetAwaitedInvariantDataSpace();  // like GetInvariantDataSpace, but only for code that the calling thread waits for
