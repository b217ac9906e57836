// The start-up thread's share of execution: its main loop works off the user-interface system between events.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"

class DataSpace;
class JQContext;
struct DSHeader;
struct EContext;
struct QElement;

// One turn, without waiting. A WakeMode: whether the main loop should come back soon.
OUTSIDE_API extern "C" int32_t WBackground(Bool32 important);
void RunOwnUnits(Bool32 important);  // no more than that: for the main loop, which does the rest of the turn itself
int32_t BackgroundExecImportant();
// For who waits for units on the start-up thread: nobody else runs its system's clumps meanwhile. For a millisecond, if there are any.
void RunOwnInsideOfWait();

// A clump of the start-up thread that is inside of a call: the thread runs others meanwhile.
class SetAside {
public:
    explicit SetAside(OrNull<const QElement*> clump) : m_clump(clump) { s_latest = this; }
    ~SetAside() { s_latest = m_outer; }
    SetAside(const SetAside&) = delete;
    SetAside& operator=(const SetAside&) = delete;

    // Whether the data space, or one of the application, has such a clump, or what it calls. That ends only after whatever the start-up thread
    // does now, and must not be taken apart before.
    static bool IsAnyOf(const DataSpace* dataSpace);
    static bool IsAnyIn(const JQContext* application);

private:
    template <class Test> static bool Any(Test testHeader);  // testHeader(const DSHeader&) gives a bool
    static inline const SetAside* s_latest = nullptr;
    const SetAside* const m_outer = s_latest;
    const QElement* const m_clump;  // null: none was
};

// Waits by itself where the thread is of a kind that does: 1. Else 0, and the caller lets the scheduler wait. A null
// context waits here. Spin: to the exact millisecond.
int32_t RealWait(OrNull<const EContext*> runner, ClockTime until, ClockTime now, Bool32 spin);
