// Calls of subroutine units. The caller's thread runs them at once, and does nothing else until
// they return. If the unit is busy, the caller tries again after a millisecond.
#pragma once
#include "exec/dataspace/DSHeader.h"

enum SubrEntrance : int32_t { kSubrInputsCopied = -1, kSubrWaits = 0, kSubrEntered = 0x10000 };

extern "C" {

// If the result is kSubrEntered, the caller continues with the unit's code. Otherwise it returns to
// the scheduler, either to try again or because it was stopped.
SubrEntrance SubrKQEntrance(QElement* caller, KQEntryRec* entry);
// Returns the caller, which then continues, or null if it was stopped meanwhile.
QElement* SubrKQExit(KQEntryRec* entry);
void KQEnt();  // programs refer to this function, but it does nothing

}

// Enters a subroutine that is called with KQEntrance, like other units, because the caller's code doesn't
// know which kind of unit a reference leads to. Returns null if the subroutine is busy: the caller is then
// in its own system's queue, and tries again.
DSHeader* EnterSubroutineAsUnit(DSHeader* header, QElement* caller);

// The same operations for callers that acquire the unit: see SubKQCalls.h.
DSHeader* ReentrantSubroutineKQAcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32 unused);
DSHeader* SerialSubroutineKQAcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32 copyInputs);
int32_t SubroutineKQReleaseDSStaticProc(DSHeader* header, QElement* caller);

// Call ApplyCallerOptions, HasToSuspend and SubKQFinish around the run of a unit that is called
// like a C function.
// ApplyCallerOptions applies the options of the call, such as showing the panel. It returns 1 if
// the caller has to wait until the panel's indicators are cleared.
int32_t ApplyCallerOptions(DSHeader* header);
// Whether the unit has to wait for a person before it runs. The answer can change during the call,
// since that person may disconnect.
bool HasToSuspend(const DSHeader* header);
// Returns 1 if the call is finished. Returns 0 if the main thread has to give back memory first; it
// then lets the unit's clump continue.
int32_t SubKQFinish(DSHeader* header);
