// Arrays of refnums as compiled code stores them: a handle of the count and the refnums.
#pragma once
#include "exec/cleanup/CleanupTable.h"

// Releases the refnums in order, and returns the first error. Does nothing if refs is null or its
// count is below 1. cleanup, which may be null, is a procedure that would do this at the end of the
// caller's run; it is cancelled first.
MgErr RefnumArrayRelease(OrNull<const UHandle> refs, MgErr (*release)(uint32_t), OrNull<CleanupProc> cleanup);
