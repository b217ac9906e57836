// Arrays of refnums, as compiled code has them: a handle of the count and the refnums.
#pragma once
#include "exec/cleanup/CleanupTable.h"

// Releases each in order, and gives the first error. Null, or a count below 1: nothing to do. The clean-up that waits for the
// end of the caller's run is withdrawn first; null: there is none.
MgErr RefnumArrayRelease(OrNull<const UHandle> refs, MgErr (*release)(uint32_t), OrNull<CleanupProc> cleanup);
