// The methods of program units, through a reference. Main loop.
#pragma once
#include "server/KQRef.h"

// Parameter 0 takes what the method gives. kDoneLaterErr: the answer comes through *async.
MgErr KQDoMethod(KQRef* ref, int32_t method, int32_t count, JQObjParamRec* parameters, PStr errorText, MethAsyncRef** async);
