// Functions that all ways of opening and releasing a reference to a unit share.
#pragma once
#include "server/refs/KQRef.h"
#include "server/ServerTexts.h"

// Appends a paragraph to the error text: the entry's text with the path or name in it, or the path
// or name alone if the entry has no text.
void AddRefText(OrNull<PStr> errorTextInOut, ServerText entry, ConstPath path);
void AddRefText(OrNull<PStr> errorTextInOut, ServerText entry, std::string_view name);

// Checks whether the reference's type matches the unit. *fits is false if the type accepts any
// unit.
[[nodiscard]] MgErr CheckRefType(const TDR& typeOrNone, Gexon* unit, bool* fits, OrNull<PStr> errorText);

// Returns true if no reference, development host or other holder needs the unit. Callers of the
// unit don't count.
bool IsFreeToClose(const Gexon* unit);

// These two carry out a release. KqroReleaseCore deletes the refnum and the record.
// CloseUnitWithoutRefs closes the unit if nothing needs it any more.
void KqroReleaseCore(KQRef* ref);
void CloseUnitWithoutRefs(Gexon* unit, bool noPrompt);

// A reference can run its unit in a data space of its own: a clone's, or that of a call through its
// proxy caller. StopRunOf tells such a run to end, and returns false if there is none. EndRunOf
// also waits for its end, for callers that take the unit apart; the reference may be deleted by
// then. Call StopRunsOf before waiting for several runs, so that they end at the same time.
bool StopRunOf(const KQRef* ref);
void StopRunsOf(const std::vector<uint32_t>& refs);
void EndRunOf(uint32_t ref);
// A reference that is released during a run is deleted after the run. Call one of these when the
// run has ended: GoOnWithRelease has the main loop delete the reference later, FinishRelease
// deletes it now. Both ignore references that weren't released.
void GoOnWithRelease(uint32_t ref);
void FinishRelease(uint32_t ref);
// A reference that is released while the main thread is reserving it is deleted after that: this function then has the main loop do so.
void ReleaseAfterReservation(uint32_t ref);

// Ends the reservation before the reference is deleted. Returns kNotReservedErr if calls are in
// progress.
[[nodiscard]] MgErr KqroUnreserveRef(KQRef* ref);

// Makes the clone in which the reference runs its unit from then on. Each component that keeps
// clones for references has its own LinkIdentity. Returns kMemErr if there is no memory.
[[nodiscard]] MgErr MakeCloneFor(KQRef* ref, const LinkIdentity& caller);  // ref: to a reentrant unit
// Lets the reference run the unit itself again. If others still hold the clone, it is deleted
// together with the original unit.
void EndCloneFor(KQRef* ref, const LinkIdentity& caller);
