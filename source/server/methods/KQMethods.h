// The methods of program units, called through a reference. Main loop.
#pragma once
#include "server/methods/KQMethodTable.h"

// Parameter 0 receives the method's result. Returns kInProgressErr if the answer will come through
// outcome->async.
MgErr KQDoMethod(KQRef* ref, const KQMethod& method, const JQMethCallRec& call, MethodOutcome* outcome);
