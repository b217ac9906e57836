// What the ways to open a reference share.
#pragma once
#include "server/refs/KQRef.h"
#include "server/ServerTexts.h"

// Adds a line from the texts about references, with what it speaks of, which stands alone without the text; below what is there.
void AddRefText(OrNull<PStr> errorTextInOut, ServerText entry, ConstPath path);
void AddRefText(OrNull<PStr> errorTextInOut, ServerText entry, std::string_view name);

// Whether the reference's type fits the unit. *fits: it says more than that it is some unit.
[[nodiscard]] MgErr CheckRefType(const TDR& typeOrNone, Gexon* unit, bool* fits, OrNull<PStr> errorText);

// Nobody but its callers needs the unit.
bool IsFreeToClose(const Gexon* unit);

// For those that carry out a release. The first ends the refnum and the record; the second closes the unit, if nobody needs it now.
void KqroReleaseCore(KQRef* ref);
void CloseUnitWithoutRefs(Gexon* unit, bool noPrompt);

// What a reference runs in a data space that goes with it: a call through its proxy caller, or a clone. The first tells it to end;
// false: there is nothing. The second also waits, for who takes the unit apart; afterwards the reference may have gone.
bool StopRunOf(const KQRef* ref);
void EndRunOf(uint32_t ref);
// One that is given back meanwhile goes when that has ended. Who ends it calls the first, which leaves the rest to the main loop; the
// second does it now. Neither does anything to other references.
void GoOnWithRelease(uint32_t ref);
void FinishRelease(uint32_t ref);

// The state in which a reference leaves its unit when it ends. kNotReservedErr: calls are under way.
[[nodiscard]] MgErr KqroUnreserveRef(KQRef* ref);

// A clone of a reentrant unit, in which the reference runs it. Whoever keeps clones for references goes by a name of his own. kMemErr
[[nodiscard]] MgErr MakeCloneFor(KQRef* ref, const LinkIdentity& caller);  // ref: to a reentrant unit
// The reference runs the unit itself again. A clone that others still hold goes with its original.
void EndCloneFor(KQRef* ref, const LinkIdentity& caller);
