// How a clump takes another unit's data space to run that unit, and gives it back: by the way the unit may be called.
#pragma once
#include "exec/dataspace/DSHeader.h"

// What acquiring answers in place of a header.
enum AcquireResult : uintptr_t {
    kCallerWaits = 0,      // it was queued, or moved to another system: its thread is free
    kCallerMayNot = 1,     // it waits for a panel, or was reset
    kCalleeBusy = 2,       // the caller tries again
    kInputsCopied = 3,     // into the busy callee, which takes them as they are
};

struct SubKQCallProcs {
    DSHeader* (*acquire)(DSHeader* header, QElement* caller, int32_t copyInputs);  // or an AcquireResult
    int32_t (*release)(DSHeader* header, QElement* caller);                        // 0: the caller goes on here
};
extern const SubKQCallProcs gSubKQCallProcs[kCallOther];  // by SubKQCallClass
