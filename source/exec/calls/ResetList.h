// Resets of units. A reset marks the clumps of a data space; those that are running end at their
// next yield point. Until the last of them has ended, the data space is in the list of resets in
// progress. docs/stops.md has the rules for all code that stops units or waits for their end.
#pragma once
#include "components/CodeEvents.h"
#include "exec/dataspace/DSHeader.h"
#include <vector>

extern "C" {

// Removes a clump from a unit that it waits for, is queued for or runs in; null removes all clumps.
// Returns null if nothing in the unit has to end first. Otherwise returns the header of the data
// space that is being reset, which belongs to the unit or to a clone. Any thread may call this.
DSHeader* RemQEKQEntry(OrNull<QElement*> clump, KQEntryRec* entry);

}

// Call on the start-up thread. Makes the reset clumps that wait for something ready to run, so that
// they can end. Returns 1 if no reset is in progress any more.
int32_t ProcessResetDataSpaces();

// Functions that wait for resets must be called on the start-up thread. The main loop continues to
// run while they wait, even after the engine was told to stop. Therefore data spaces, units and
// references may no longer exist afterwards. Only code that disposes of a data space needs to wait
// for its resets.
uint32_t LastReset();  // call before a reset; the resets after it have higher numbers
// Waits for the data space, and for those whose reset began after the call of LastReset that
// returned `since`.
void WaitForResets(DataSpace* dataSpace, uint32_t since);
bool WaitForAllResets(uint32_t timeoutMs);  // returns false if some haven't ended within that time
uint32_t EndedResets();  // counts the resets that have ended; any thread may call this
// Wait for at most timeoutMs, and return whether the resets have ended: those of all units of an
// application, or those of the given data spaces and of those marked after `since`.
bool HaveResetsEnded(const JQContext* context, uint32_t timeoutMs);
bool HaveResetsEnded(const std::vector<DataSpace*>& dataSpaces, uint32_t since, uint32_t timeoutMs);
// Stops what runs in the data spaces, and waits for its end, but for timeoutMs at most: a program may
// not check whether it was stopped. Returns false if something still runs.
bool StopAndWait(const std::vector<DataSpace*>& dataSpaces, uint32_t timeoutMs);
// Ends the call that runs in the data space, if there is one. Its caller isn't stopped, but
// continues. A caller by reference finds kStoppedErr in its call record.
void EndCallIn(DataSpace* dataSpace);

void ResetDSRemove(DataSpace* dataSpace);  // call on any thread before the data space is freed
int32_t IsResetInProgress();
bool IsBeingReset(const DataSpace* dataSpace);  // the data space may have been deleted
// Whether the answer to a stop has to wait, so that the one who gets it can run the unit again: what was stopped still has to end, or to give
// up its preparation. That is false after a second, as a unit may never notice its stop. The data space may have been deleted.
bool IsWorthWaitingFor(const DataSpace* stopped, uint32_t start);
bool IsStuck(const DataSpace* dataSpace, uint32_t milliseconds = 1000);  // whether it was stopped that long ago, and still runs

// A clump that waits inside a foreign library doesn't notice a reset. Once a reset has lasted for a
// second, and after each further second, the hook is called to end such waits, whether or not
// anything waits for the reset. It runs on the start-up thread, without locks. Null removes the
// hook.
using LongResetHook = void (*)();
void SetLongResetHook(OrNull<LongResetHook> hook);

// Call when a panel has opened or closed, or when it won't do so. The clumps that waited for it
// continue. Returns 0 if a clump has to be resumed first.
int32_t ClearFPEventWaits(DSHeader* header);
// Call for each event in the application's queue. Removes the event if a reset clump waits for it,
// and lets the clump continue.
int32_t ResetExecOpenCloseFPEvents(const int32_t* event, void* unused);
