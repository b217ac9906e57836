// The methods of program units, through a reference. Main loop.
#pragma once
#include "server/methods/KQMethodTable.h"

// Parameter 0 takes what the method gives. kInProgressErr: the answer comes through the outcome's reference.
MgErr KQDoMethod(KQRef* ref, const KQMethod& method, const JQMethCallRec& call, MethodOutcome* outcome);
