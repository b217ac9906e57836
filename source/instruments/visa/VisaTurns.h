// Clumps that use one instrument, or one board, take turns.
#pragma once
#include "exec/systems/UnitAccess.h"
#include "objects/RefObject.h"

struct QElement;
struct VisaSesnRecord;

extern "C" {

// For fn and the answer see UnitAccess; a clump that was woken asks again. kUnitAccessRefused: *status says why, 0 when there is
// nothing to share. noSessionUnit: only boards are shared.
UnitAccessAnswer VisaAccess(OrNull<RefObject**> refnum, QElement* clump, UnitAccessFn fn, Bool32 noSessionUnit, OrNull<int32_t*> status) noexcept;
// Which GPIB board the refnum's calls share; -1: none. A name stands for its refnum, which goes to *found.
int32_t VisaCallNeedsUnitAccess(OrNull<RefObject*> refnum, OrNull<RefObject**> found, OrNull<LStrHandle> name, int32_t* board,
                                OrNull<const DSTM*> map, int32_t typeIndex);  // found: needed with a name

}

int32_t VisaGetGPIBBoard(const RefObject* refnum, int32_t* board);  // the caller doesn't hold gRefObjMutex
