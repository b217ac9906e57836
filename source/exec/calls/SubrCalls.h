// Calls of subroutine units: the caller's thread runs them at once, and nothing else until they return. A unit that is busy
// is asked again after a millisecond.
#pragma once
#include "exec/dataspace/DSHeader.h"

enum SubrEntrance : int32_t { kSubrInputsCopied = -1, kSubrWaits = 0, kSubrEntered = 0x10000 };

extern "C" {

// Entered: the caller goes on with the unit's code. Else it returns to the scheduler, to call again or because it was stopped.
SubrEntrance SubrKQEntrance(QElement* caller, KQEntryRec* entry);
// The caller, which goes on. Null: it was stopped meanwhile.
QElement* SubrKQExit(KQEntryRec* entry);
void KQEnt();  // programs name it; it has nothing to do

}

// The same for callers that acquire the unit: see SubKQCalls.h.
DSHeader* ReentrantSubroutineKQAcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32 unused);
DSHeader* SerialSubroutineKQAcquireDSStaticProc(DSHeader* header, QElement* caller, Bool32 copyInputs);
int32_t SubroutineKQReleaseDSStaticProc(DSHeader* header, QElement* caller);

// Around the run of a unit that is called like a C function.
// What the caller wants to see of it. 1: it waits until the panel's indicators are cleared.
int32_t ApplyCallerOptions(DSHeader* header);
// Whether it waits for a person before it runs. He can have left since the call began.
bool HasToSuspend(const DSHeader* header);
// 1: done. 0: the main thread gives back memory first, and then lets the unit's clump go on.
int32_t SubKQFinish(DSHeader* header);
