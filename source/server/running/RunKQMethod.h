// Runs that clients start through a reference, and what becomes of the reference when they end. Main loop.
#pragma once
#include "server/refs/KQRef.h"

constexpr int32_t kRunMethod = 1003;  // of units

struct RunKQOptions {
    bool waits = true;          // the answer comes at the end of the run
    bool releases = false;      // the reference, then
    bool retriesSuspended = false;  // a call that is suspended begins anew; else kWrongStateErr
};

// kInProgressErr: through *async; kStoppedErr then: the run was stopped. kWrongStateErr: it runs already. kKQBadErr: it can't
// run. kLibraryAccessErr, kNeedsFriendsErr: its library doesn't let the caller.
[[nodiscard]] MgErr RunKQ(KQRef* ref, const RunKQOptions& options, OrNull<PStr> errorTextInOut, MethAsyncRef** async);

// Methods and properties that work on the unit's data: from now on it keeps what its panel would show.
void MarkKQRefMethodUse(KQRef* ref);

// References whose release waits for the main loop, although their unit is being removed, end now.
void CallAllAutoKQRefReleaseProcs();
