// Makes clumps that use the same instrument or board take turns.
#pragma once
#include "exec/systems/UnitAccess.h"
#include "objects/RefObject.h"

struct QElement;
struct VisaSesnRecord;

extern "C" {

// Works like UnitAccess; a clump that was woken has to ask again. If it returns kUnitAccessRefused, *status gives the reason, or 0 if
// there is nothing to share. With noSessionUnit only boards are shared.
UnitAccessAnswer VisaAccess(OrNull<RefObject**> refnum, QElement* clump, UnitAccessFn fn, Bool32 noSessionUnit, OrNull<int32_t*> status) noexcept;
// Gives the GPIB board that the refnum's calls share, or -1. If `name` is given, it selects the refnum, which is stored in *found.
int32_t VisaCallNeedsUnitAccess(OrNull<RefObject*> refnum, OrNull<RefObject**> found, OrNull<LStrHandle> name, int32_t* board,
                                OrNull<const DSTM*> map, int32_t typeIndex);

}

int32_t VisaGetGPIBBoard(const RefObject* refnum, int32_t* board);  // call without gRefObjMutex
