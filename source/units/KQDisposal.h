// How units are closed and deleted. Main thread, unless a comment says otherwise. See also Gexon::SetPurgeability,
// Close and Purge.
#pragma once
#include "components/CodeEvents.h"
#include "components/Forward.h"
#include "platform/OutsideApi.h"

// Takes a unit apart and deletes it. With removeLinkObj, also deletes its link object and whatever only that object
// needed.
void DisposeInstrument(Gexon* unit, bool removeLinkObj);
// Ends the runs that were started on the unit or its clones directly, not by a caller. Call before any of them is taken
// apart, because the main loop continues meanwhile.
void EndOwnRuns(Gexon* unit);
// The two halves of DisposeInstrument, for the linker, which removes the link object itself.
void DisposeKQCore(Gexon* unit, bool removeLinkObj);
void DeleteKQObject(Gexon* unit);

// Returns whether the main thread is inside a call that the unit or one of its clones makes, or waits until one of them is ready to run.
bool IsMainThreadIn(const Gexon* unit);

enum PurgeMode : int32_t { kMarksAndPurges, kPurges };
// If the main thread is in the unit, returns true, and posts the unit's purge, or its closing if `closes` is set, which then
// follows after the call. The unit's run ends with that call if the unit has neither holds nor client references.
bool GoesAfterItsCall(Gexon* unit, bool closes, PurgeMode mode);

CPP_API int32_t SetPurgeabilityProc(Gexon* unit, bool purgeable);     // releases the hold of posted work that is dropped
bool KQHoldCountIsZero(const Gexon* unit);                    // any thread
bool KQIsProbe(const Gexon* unit);                            // any thread
bool HostHas(const Gexon* unit);  // a development host has it open, or has left it to run on. The host decides when it closes
bool KQIsPurgeableCore(Gexon* unit);                          // for a unit without link object
bool IsKeptByOthers(LinkObj* object);                         // whether others refer to the object in ways that keep it loaded
void ForcePurgeable(Gexon* unit);                             // drops all holds on an original
void PostPurgeKQ(Gexon* unit, PurgeMode mode);                // posts the purge; a unit that is still needed remains
bool RunsItself(const Gexon* unit);                           // and not for a caller
bool KQIsActive(const Gexon* unit);                           // it runs, by itself or for a caller
void CloseAtEndOfRun(Gexon* unit);                    // closes the unit after its own run, unless it is still needed
void CloseOrPurgeKQProc(Gexon* unit, PurgeMode mode);
void RTCleanupCloseKQ(Gexon* unit);       // posted when the caller that opened the unit ends
bool PurgeKQEvents(const int32_t* event, Gexon* unit);        // whether the event is about this unit
void ChgKQState(Gexon* unit, bool bad);                       // computes whether the unit can run again
