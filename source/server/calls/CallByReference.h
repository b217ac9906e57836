// Calls of compiled code to a unit of which it only knows the type of the connector pane. The code
// was compiled for a unit that overwrites certain inputs, and that returns certain outputs in the
// buffers of inputs. The unit that is really called may do this differently. These functions adapt
// the call record before each call.
#pragma once
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"

// Returns 1 if the unit differs from what the code expects. expectedStomped has a bit for each
// input that is overwritten, and expectedInplace one for each output that shares an input's buffer.
// expectedPlaces has a byte for each terminal with the number of that input; it may be null if
// there is none.
int32_t IsAdaptiveInplaceness(DataSpace* callee, OrNull<UHandle> expectedPlaces, uint32_t expectedStomped, uint32_t expectedInplace);

// Makes the call record working for the unit that is called from the compiled one, pristine.
// Returns kRecursionErr if the unit is one of the callers in the present chain of calls; the call
// through the reference has then been ended.
MgErr CBRPrepareCall(uint32_t refOrNone, DataSpace* callee, DSHeader* caller, KQParamTable* working, KQParamTable* pristine,
                     OrNull<UHandle> expectedPlaces, OrNull<uint32_t*> inputMaskInOut, Bool32 keepsWorking);
// Makes the record for a caller that needs its inputs unchanged.
MgErr CBRHandleNonStomperCallingStomper(DataSpace* callee, KQParamTable* working, KQParamTable* pristine, OrNull<uint32_t*> inputMaskInOut);
