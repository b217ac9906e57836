// Resets of units. A reset marks the clumps of a data space, and those that run end at their next yield point. Until
// the last has noticed, the data space is on the list of those being reset.
#pragma once
#include "components/CodeEvents.h"
#include "exec/dataspace/DSHeader.h"
#include <vector>

extern "C" {

// Takes a clump that waits for a unit, is queued or runs in it out of it; null stands for the whole unit.
// Null: nothing of the unit has to end first. Else the header of the data space that is now being reset, the unit's own
// or that of a clone. Any thread.
DSHeader* RemQEKQEntry(OrNull<QElement*> clump, KQEntryRec* entry);

}

// Hands the clumps that wait for something to their threads, so that they end. On the start-up thread. 1: none is left.
int32_t ProcessResetDataSpaces();

// These wait on the start-up thread, and the main loop runs on meanwhile, also behind a stop of the engine. Afterwards nothing is
// known: data space, unit and reference may have gone. Only who takes a data space apart has to wait for it.
uint32_t LastReset();                                      // before a reset: what it marks comes after that one
// since: what LastReset has given.
void WaitForResets(DataSpace* dataSpace, uint32_t since);  // for that data space, and for those that were marked since then
void WaitForAllResets();
uint32_t ResetWaitOfMainThread();  // the number of the one that it is inside of; 0: it is in none. Any thread
bool HaveResetsEnded(const JQContext* context, uint32_t timeoutMs);  // of the application's units, after so long at most
bool HaveResetsEnded(const std::vector<DataSpace*>& dataSpaces, uint32_t since, uint32_t timeoutMs);  // of these, and as above
// Ends the call that is under way there, if there is one. The caller, who isn't stopped, goes on; one by reference finds kStoppedErr in his
// record.
void EndCallIn(DataSpace* dataSpace);

void ResetDSRemove(DataSpace* dataSpace);  // any thread; before the data space is freed
int32_t IsResetInProgress();
bool IsBeingReset(const DataSpace* dataSpace);  // which may have gone

// A clump that waits inside an outside library notices nothing. Once a reset has lasted a second, and after each further one, the
// hook is called to end such calls, whether or not somebody waits; on the start-up thread, without locks. Null removes it.
using LongResetHook = void (*)();
void SetLongResetHook(OrNull<LongResetHook> hook);

// The panel has opened or closed, or will not: the clumps that waited for it go on. 0: one has to be resumed first.
int32_t ClearFPEventWaits(DSHeader* header);
// For the application's event queue: takes what a reset clump waits for, and lets it go on.
int32_t ResetExecOpenCloseFPEvents(QueuedEvent event, void* unused);
