// The profiler measures how much time, and optionally memory, units need while they run. It creates
// the records of data spaces; an execution observer switches the clocks and ends the runs. The
// thread that runs a unit writes the unit's records, without locks.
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

// The sum of several runs. Snapshots for clients contain these words in this order.
struct ProfRec {
    enum Time : int32_t {
        kElements,     // time of the unit's own clumps
        kProfilers,    // this time and the next two are the profiler's
        kGlobals = 4,  // access to global variables that have no record of their own
        kOwn,          // sum of the times before it
        kCallees,
        kTotal,
        kShortest,  // shortest own time of one run
        kLongest,   // longest own time of one run
        kTimes
    };
    struct Figures { uint32_t average, minimum, maximum; };

    _HRTime times[kTimes] = {};
    Figures bytes = {}, blocks = {};  // memory of the unit's data
    uint32_t runs = 0;
};
static_assert(sizeof(ProfRec) == 27 * 4);

struct ElementClock {
    _HRTime start, own;  // start 0: the clock isn't running
    _HRTime globalStart, global;

    bool IsRunning() const { return start.seconds || start.nanoseconds; }
};

// One place where a unit's code accesses a global variable.
struct GlobProfRec {
    _HRTime start, run, total;
    uint32_t accesses;
    ProfRec::Figures bytes, blocks;
    Gexon* global;
    int32_t index;  // index of the variable in that unit
    GlobProfRec* next;
};
static_assert(sizeof(GlobProfRec) == 16 * 4);

// The profiler's data for one data space.
struct ProfStats {
    struct Callee { Gexon* unit; ProfRec calls; };
    struct Site { int32_t key; ProfRec calls; };  // where a unit is called by reference; key 0: unused
    // A call whose record points to `run` as its profile, until the unit's own run has ended.
    struct Call { KQParamTable* record; ProfRec run; };

    _HRTime times[3] = {};  // times of the present run, from ProfRec::kProfilers on
    ProfRec runs;
    ProfRec* call = nullptr;  // record of the call that started this run; null if the caller isn't profiled
    std::vector<Callee> callees;
    std::vector<Site> sites;
    std::list<Call> calls;             // a list, since its elements must not move
    std::vector<ElementClock> clocks;  // by the elements' indices
    bool hasBegun = false;             // the run has begun
    int32_t blocksAtStart = 0, bytesAtStart = 0;
};

inline ElementClock* ClockOf(OrNull<const QElement*> clump)  // null if the clump's data space isn't profiled
{
    ProfStats* const stats = clump && clump->dataSpace ? clump->dataSpace->profile : nullptr;
    return stats && clump->index < stats->clocks.size() ? &stats->clocks[clump->index] : nullptr;
}
// Stops the clock and adds the time since its start, if it was running. Stores the same moment in
// *nextStart, so that the next clock continues without a gap. Both pointers may be null.
void StopKQClock(OrNull<ElementClock*> clock, OrNull<_HRTime*> nextStart);
// Both may be null, or belong to data spaces that aren't profiled.
void SwitchKQClock(OrNull<const QElement*> from, OrNull<const QElement*> to);
// Call when a run begins; does nothing if it has begun already. Notes how much memory the data use
// at that time.
void ProfileKQBegin(DSHeader* profiledHeader);
void ProfileKQExit(DSHeader* header);  // call when a run has ended: adds it to the data space's record

// Averages are weighted by the number of runs. If `summing` is set, the memory is added, for several
// instances that exist at the same time.
void MergeProfileBlock(const ProfRec& source, ProfRec* destinationInOut, bool withMemory, bool summing);
ProfStats::Site* FindOrClaimCallEntry(ProfStats* stats, int32_t node);  // null if all entries are in use
void PostProfileUpdate();                                               // posts an event to the main thread
