// Compiled code calls a unit that it knows only by the type of its connector pane. It expects that the unit changes certain
// inputs, and that certain outputs lie in the buffers of inputs; the unit behind the reference may do otherwise. These settle
// the difference before each call, in the record of the call.
#pragma once
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"

// What the code expects, with a bit for each terminal; of each output in place, the terminal whose buffer it shares. The list
// may be null when there is none.
// expectedStomped: one for each terminal of the connector pane.
int32_t IsAdaptiveInplaceness(DataSpace* callee, OrNull<UHandle> expectedPlaces, uint32_t expectedStomped, uint32_t expectedInplace);

// Makes the record for the unit that is there; pristine is the one that was compiled. kRecursionErr: the unit runs further up in the
// chain of callers; the call through the reference is over then.
MgErr CBRPrepareCall(uint32_t refOrNone, DataSpace* callee, DSHeader* caller, KQParamTable* working, KQParamTable* pristine,
                     OrNull<UHandle> expectedPlaces, OrNull<uint32_t*> inputMaskInOut, Bool32 keepsWorking);
// For a caller who needs his inputs as they are.
MgErr CBRHandleNonStomperCallingStomper(DataSpace* callee, KQParamTable* working, KQParamTable* pristine, OrNull<uint32_t*> inputMaskInOut);
