// The start-up thread's part in execution: between events, its main loop runs clumps of the
// user-interface system.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"

class DataSpace;
class Gexon;
class JQContext;
struct DSHeader;
struct EContext;
struct QElement;

// Does one round of work without waiting. Returns a WakeMode, which tells whether the main loop
// should return soon.
OUTSIDE_API extern "C" int32_t WBackground(Bool32 important);
void RunOwnUnits(Bool32 important);  // only runs clumps; for the main loop, which does the rest of the round itself
int32_t BackgroundExecImportant();
// Call repeatedly while waiting for units on the start-up thread, since no other thread runs the
// clumps of its system. Runs clumps for up to a millisecond, if there are any.
void RunOwnInsideOfWait();

// Marks a clump of the start-up thread that is inside a call, while the thread runs other clumps.
class SetAside {
public:
    explicit SetAside(OrNull<const QElement*> clump) : m_clump(clump) { s_latest = this; }
    ~SetAside() { s_latest = m_outer; }
    SetAside(const SetAside&) = delete;
    SetAside& operator=(const SetAside&) = delete;

    // Whether such a clump, or a unit that it has called, belongs to the data space or to the
    // application. It can only end after the start-up thread's present work, so the data space
    // mustn't be disposed of before that.
    static bool IsAnyOf(const DataSpace* dataSpace);
    static bool IsAnyIn(const JQContext* application);
    // Returns such a data space of the unit or of one of its clones, or null if there is none.
    static const DataSpace* FindOf(const Gexon* unit);

private:
    template <class Test> static const DSHeader* Find(Test testHeader);  // testHeader(const DSHeader&) gives a bool
    static inline const SetAside* s_latest = nullptr;
    const SetAside* const m_outer = s_latest;
    const QElement* const m_clump;  // null: there was no clump
};

// Returns 1 if this function has waited itself, which it does on some kinds of threads and for a
// null context. Other clumps of the thread's system run meanwhile. With a context, a stop ends the
// wait. Returns 0 if the caller has to let the scheduler wait; a stopped clump has only to do so for
// the last moment. If `spin` is set, the wait is exact to the millisecond.
int32_t RealWait(OrNull<const EContext*> runner, ClockTime until, ClockTime now, Bool32 spin);
