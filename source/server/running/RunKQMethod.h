// Runs that clients start through a reference, and the release of the reference after the run. Call
// these functions on the main loop.
#pragma once
#include "server/refs/KQRef.h"

constexpr int32_t kRunMethod = 1003, kAbortMethod = 1004;  // numbers of methods of units

struct RunKQOptions {
    bool waits = true;          // the answer comes when the run ends
    bool releases = false;      // the reference is released when the run ends
    OrNull<const Gexon*> starter = nullptr;  // the program that runs the unit; null for other clients
    bool retriesSuspended = false;  // a suspended call starts again from its beginning; if false, kWrongStateErr
};

// Runs the unit. Returns kInProgressErr if the answer will come through *async, with kStoppedErr if
// the run is stopped. Returns kWrongStateErr if the unit runs already, kKQBadErr if it can't run,
// and kLibraryAccessErr or kNeedsFriendsErr if its library doesn't allow the caller to run it.
[[nodiscard]] MgErr RunKQ(KQRef* ref, const RunKQOptions& options, OrNull<PStr> errorTextInOut, MethAsyncRef** async);

// Call for methods and properties that work on the unit's data. From then on the unit records the
// values that its panel would show.
void MarkKQRefMethodUse(KQRef* ref);

// Releases the references that wait for the main loop to release them, if their unit is being
// removed.
void CallAllAutoKQRefReleaseProcs();
