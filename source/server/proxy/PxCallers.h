// Callers outside of compiled code have no data space from which they could call a unit. So the
// engine reserves their reference with the data space of a proxy caller: a unit without code, whose
// call record the client fills. All references to a unit share its proxy caller, but each has its
// own data space of it, so they can call at the same time. Main thread.
#pragma once
#include "components/Forward.h"

struct KQRef;

// Makes the reference run its unit from a data space of the proxy caller. After an error nothing
// has changed.
[[nodiscard]] MgErr AttachPxCaller(KQRef* ref);
void DetachPxCaller(KQRef* ref);         // call only when no call is in progress
bool IsPxCalling(const KQRef* ref);       // whether PxCallerDone will be called at the end of the present call
bool IsPxCalled(const KQRef* ref);        // whether a call from there is in progress or about to begin. Any thread, under gKQRefMutex
void DetachAllFrom(Gexon* proxyCaller);  // call when the proxy caller is deleted: its references are no longer reserved

void PxCallerDone(DataSpace* proxyCaller, bool wasReset);  // ends a call for which no thread waits
void ResetPxCaller(DataSpace* proxyCaller);
