// What units cost while they run: time, and memory on request. The profiler gives data spaces their records, an execution
// observer switches the clocks and ends the runs. Records are written by the thread that runs the unit, without locks.
#pragma once
#include "core/HRTime.h"
#include "exec/dataspace/DSHeader.h"
#include <list>
#include <vector>

struct KQParamTable;

struct KQProfile {
    int32_t mode = 0;               // 0: off
    uint8_t withMemory = 0;
    uint32_t reserved = 0;
    uint32_t snapshotTime = 0;
};
extern KQProfile gKQProfile;
inline bool IsKQProfilingOff() { return gKQProfile.mode == 0; }
inline bool IsKQProfilingMode1() { return gKQProfile.mode == 1; }

// The sum of several runs. Snapshots for clients have these words in this order.
struct ProfRec {
    enum Time : int32_t {
        kElements,                  // of its own clumps
        kProfilers,                 // this and the next two are the profiler's
        kGlobals = 4,               // in global variables that have no record of their own
        kOwn,                       // the sum of those
        kCallees,
        kTotal,
        kShortest,                  // own time of one run; so is the next
        kLongest,
        kTimes
    };
    struct Figures { uint32_t average, minimum, maximum; };

    _HRTime times[kTimes] = {};
    Figures bytes = {}, blocks = {};  // of its data
    uint32_t runs = 0;
};
static_assert(sizeof(ProfRec) == 27 * 4);

struct ElementClock {
    _HRTime start, own;             // start 0: it stands still
    _HRTime globalStart, global;

    bool IsRunning() const { return start.seconds || start.nanoseconds; }
};

// One place where a unit's code uses a global variable.
struct GlobProfRec {
    _HRTime start, run, total;
    uint32_t accesses;
    ProfRec::Figures bytes, blocks;
    Gexon* global;
    int32_t index;                  // of the variable in that unit
    GlobProfRec* next;
};
static_assert(sizeof(GlobProfRec) == 16 * 4);

// Of one data space.
struct ProfStats {
    struct Callee { Gexon* unit; ProfRec calls; };
    struct Site { int32_t key; ProfRec calls; };  // where a unit is called by reference; key 0: free
    struct Call { KQParamTable* record; ProfRec run; };  // a call whose record's profile this is, until the unit's own run is over

    _HRTime times[3] = {};          // of this run, for ProfRec::kProfilers and so on
    ProfRec runs;
    ProfRec* call = nullptr;        // of the call that this run is; null: nobody measures the caller
    std::vector<Callee> callees;
    std::vector<Site> sites;
    std::list<Call> calls;          // which stay where they are
    std::vector<ElementClock> clocks;  // by the elements' indices
    bool hasBegun = false;          // the run
    int32_t blocksAtStart = 0, bytesAtStart = 0;
};

inline ElementClock* ClockOf(OrNull<const QElement*> clump)  // null: its data space isn't measured
{
    ProfStats* const stats = clump && clump->dataSpace ? clump->dataSpace->profile : nullptr;
    return stats && clump->index < stats->clocks.size() ? &stats->clocks[clump->index] : nullptr;
}
// Charges the time since its start to the clock, if it was running; the next one starts at the same moment. Both may be
// null.
void StopKQClock(OrNull<ElementClock*> clock, OrNull<_HRTime*> nextStart);
void SwitchKQClock(OrNull<const QElement*> from, OrNull<const QElement*> to);  // both may be null, or have no clock
void ProfileKQBegin(DSHeader* profiledHeader);                 // a run begins, if it hasn't: what its data take is there already
void ProfileKQExit(DSHeader* header);                          // it is over: adds it to its data space's record

// Averages weigh the runs; sums add what several instances use at one time.
void MergeProfileBlock(const ProfRec& source, ProfRec* destinationInOut, bool withMemory, bool summing);
ProfStats::Site* FindOrClaimCallEntry(ProfStats* stats, int32_t node);  // null: all are taken
void PostProfileUpdate();                                      // posts it
