// How units end. Main thread, unless a line says otherwise. See also Gexon::SetPurgeability, Close and Purge.
#pragma once
#include "components/CodeEvents.h"
#include "components/Forward.h"
#include "platform/OutsideApi.h"

// Takes a unit apart and deletes it; with removeLinkObj also its link object, and what only that one needed.
void DisposeInstrument(Gexon* unit, bool removeLinkObj);
// What somebody has started by itself, the unit and its clones. Before anything of them is taken apart: the main loop goes on meanwhile.
void EndOwnRuns(Gexon* unit);
// The two halves, for the linker, which removes the link object itself.
void DisposeKQCore(Gexon* unit, bool removeLinkObj);
void DeleteKQObject(Gexon* unit);

enum PurgeMode : int32_t { kMarksAndPurges, kPurges };
// The main thread is inside of a call that the unit makes: it ends with that, unless somebody has it, and goes afterwards. False: it isn't.
bool GoesAfterItsCall(Gexon* unit, bool closes, PurgeMode mode);

OUTSIDE_API int32_t SetPurgeabilityProc(Gexon* unit, bool purgeable);     // of posted work that is dropped
bool KQHoldCountIsZero(const Gexon* unit);                    // any thread
bool KQIsProbe(const Gexon* unit);                            // any thread
bool KQIsPurgeableCore(Gexon* unit);                          // of a unit without link object
void ForcePurgeable(Gexon* unit);                             // drops every hold of an original
void PostPurgeKQ(Gexon* unit, PurgeMode mode);                // soon, if nobody needs it
bool KQIsActive(const Gexon* unit);                           // it runs, by itself or for a caller
void CloseAtEndOfRun(Gexon* unit);                    // of its own, if nobody needs it then
void CloseOrPurgeKQProc(Gexon* unit, PurgeMode mode);
void RTCleanupCloseKQ(Gexon* unit);       // posted when the caller that opened it ends
bool PurgeKQEvents(QueuedEvent event, Gexon* unit);        // whether this QueuedEvent speaks of the unit
void ChgKQState(Gexon* unit, bool bad);                       // computes whether it can run again
