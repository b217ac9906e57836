// How a clump takes another unit's data space to run that unit, and gives it back. There is one
// pair of functions for each way in which a unit can be called.
//
// All functions must be called on the thread that runs the caller. Before each call, the caller's
// resume point must be set to where it continues if it has to give up its thread: before acquiring,
// to the code that tries again; before releasing, to the code behind the call.
#pragma once
#include "exec/dataspace/DSHeader.h"

// Results of acquiring a data space that aren't a header.
enum AcquireResult : uintptr_t {
    kCallerWaits = 0,   // the caller was queued, or moved to another system, so its thread can do other work
    kCallerMayNot = 1,  // the caller waits for a panel, or was reset
    kCalleeBusy = 2,    // the caller has to try again
    kInputsCopied = 3,  // the inputs were copied into the busy callee, which uses them as they are
};

struct SubKQCallProcs {
    DSHeader* (*acquire)(DSHeader* header, QElement* caller, int32_t copyInputs);  // returns a header or an AcquireResult
    int32_t (*release)(DSHeader* header, QElement* caller);                        // returns 0 if the caller continues on this thread
};
extern const SubKQCallProcs gSubKQCallProcs[kCallOther];  // indexed by SubKQCallClass

extern "C" {

// Acquire and release by the class that the calling code was compiled for. They return 0 for an
// unknown class.
DSHeader* AcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32 copyInputs, SubKQCallClass callClass) noexcept;
int32_t ReleaseDSStaticProc(DSHeader* header, QElement* caller, SubKQCallClass callClass);

// For calls in which the unit's own clump runs the unit. They return 1, or the header of the clone,
// if the calling thread's context now runs that clump, and 0 if the caller's thread can do other
// work.
int32_t KQEntrance(QElement* caller, KQEntryRec* entry);
DSHeader* PooledKQEntrance(QElement* caller, KQEntryRec* entry);
// Returns the caller if it continues on this thread, 0 if it was queued, and 1 if the unit has no
// caller.
QElement* KQExit(KQEntryRec* entry) noexcept;

}
