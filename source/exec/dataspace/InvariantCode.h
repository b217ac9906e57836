// The part of a unit's code whose results are the same in all its runs. It runs once, after the
// unit was reserved.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern int32_t gRunKQInvariantCodeEnabled;

// Values of DSHeader::invariantRunning, added up
constexpr uint8_t kInvariantRuns = 1;
constexpr uint8_t kInvariantRunsAgain = 2;  // it was stopped, and starts anew when it has ended

// Values of DSHeader::reservationLapsed
enum ReservationLapse : int32_t {
    kNoLapse,
    kLapsed,            // the last reservation ended without running the procedures for that
    kLapsedUnprepared,  // the code was stopped: the next reservation runs it again
};
bool IsUnprepared(const DSHeader* header);

// Call with the data space's lock held. Calls of the unit wait until the code has finished.
void StartInvariantCode(DSHeader* header);
bool KQRunInvariantCode(DataSpace* dataSpace);  // false: the code was queued; call KQInvariantCodeDone to find out when it has finished
void StopInvariantCode(DataSpace* dataSpace);  // only marks it, and doesn't wait
bool KQInvariantCodeDone(DataSpace* dataSpace);
// Call instead of KQInvariantCodeDone if the caller no longer waits. The code continues: the run of the unit begins, and calls of it are
// made, when the code has finished.
void LeaveInvariantCode(DataSpace* dataSpace);
DataSpace* GetInvariantDataSpace();         // the data space whose invariant code started last and is still running, or null
DataSpace* GetAwaitedInvariantDataSpace();  // like GetInvariantDataSpace, but only for code that the calling thread waits for
