// Who calls a unit from outside of compiled code has no data space to call from. His reference is reserved with one that the
// engine makes: that of a proxy caller, a unit without code whose call record the client fills. All references to a unit share
// its proxy caller, and each has a data space of it, so they can call at the same time. Main thread.
#pragma once
#include "components/Forward.h"

struct KQRef;

// Makes the proxy caller's data space the one in which the reference runs its unit. A failure changes nothing.
[[nodiscard]] MgErr AttachPxCaller(KQRef* ref);
void DetachPxCaller(KQRef* ref);         // no call of it is in progress
bool IsPxCalling(const KQRef* ref);       // PxCallerDone will be told of the end
bool IsPxCalled(const KQRef* ref);        // somebody calls from there, or is about to. Any thread, under gKQRefMutex
void DetachAllFrom(Gexon* proxyCaller);  // which goes: its references are no longer reserved

void PxCallerDone(DataSpace* proxyCaller, bool wasReset);  // a call that nobody waited for on his own thread
void ResetPxCaller(DataSpace* proxyCaller);
