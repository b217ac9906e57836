// The methods of program units, through a reference. Main loop.
#pragma once
#include "server/methods/KQMethodTable.h"

// Parameter 0 takes what the method gives. kInProgressErr: the answer comes through *async.
MgErr KQDoMethod(KQRef* ref, const KQMethod& method, int32_t count, JQObjParamRec* parameters, PStr errorText, MethAsyncRef** async);
