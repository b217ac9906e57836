// How a clump takes another unit's data space to run that unit, and gives it back: by the way the unit may be called.
//
// All of it happens on the thread that runs the caller. Before each call the caller's resume point is where it goes on if
// it has to give up its thread: for taking, where it asks again; for giving back, what comes after the call.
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

extern "C" {

// The same by the class that the caller was compiled for. Another class gives 0.
DSHeader* AcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32 copyInputs, SubKQCallClass callClass) noexcept;
int32_t ReleaseDSStaticProc(DSHeader* header, QElement* caller, SubKQCallClass callClass);

// Calls in which the unit's own clump runs it for the caller. 1, or the header of the clone to run: the calling thread's
// context runs that clump now. 0: the caller's thread is free.
int32_t KQEntrance(QElement* caller, KQEntryRec* entry);
DSHeader* PooledKQEntrance(QElement* caller, KQEntryRec* entry);
// The caller, when it goes on here. 0: it was queued. 1: nobody had called.
QElement* KQExit(KQEntryRec* entry) noexcept;

}
