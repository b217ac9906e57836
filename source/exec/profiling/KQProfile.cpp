/*
 * Times a unit's clumps with one clock each and folds the result into sums when the run ends.
 * SwitchKQClock hands the time over from clump to clump, and ProfileKQBegin notes the memory at
 * the start. ProfileKQExit stops the callee clock and lets EndedRun turn clocks, calls and global
 * accesses into one ProfRec, which MergeProfileBlock adds to the data space's record and to the
 * record of the call that started the run. A caller later collects that record when its own run
 * ends.
 */
#include "exec/profiling/KQProfile.h"
#include "components/IJQMain.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include <algorithm>
#include <new>
#include <utility>

KQProfile gKQProfile;

static void Add(_HRTime* sum, const _HRTime& time)
{
    if (time.seconds || time.nanoseconds)  // most times are 0
        *sum = HRTimeSum(sum, &time);
}

// -- Clocks

void StopKQClock(OrNull<ElementClock*> clock, OrNull<_HRTime*> nextStart)
{
    const bool isRunning = clock && clock->IsRunning();
    if (!isRunning && !nextStart)
        return;
    _HRTime now;
    (void)HRTimeGetNow(&now);
    if (isRunning) {
        Add(&clock->own, HRTimeElapsed(&clock->start, &now));
        // A zero start marks the clock as stopped, so stopping it again adds nothing.
        clock->start = {};
    }
    // Written last, because nextStart may be the start of the very clock that was just stopped;
    // that clock then goes on from the same moment.
    if (nextStart)
        *nextStart = now;
}

void SwitchKQClock(OrNull<const QElement*> from, OrNull<const QElement*> to)
{
    ElementClock* const next = ClockOf(to);
    StopKQClock(ClockOf(from), next ? &next->start : nullptr);
}

// -- Adding runs up

static void MergeFigures(const ProfRec::Figures& source, uint32_t runs, ProfRec::Figures* sum, uint32_t sumRuns, bool summing)
{
    if (summing) {
        *sum = {sum->average + source.average, sum->minimum + source.minimum, sum->maximum + source.maximum};
        return;
    }
    // The divisor can't be 0, since MergeProfileBlock returns before this if either side has no
    // runs. Example: an average of 100 from 1 run merged into 40 from 3 runs gives (100 + 120) / 4
    // = 55.
    const uint64_t all = uint64_t(runs) + sumRuns;
    sum->average = uint32_t((uint64_t(source.average) * runs + uint64_t(sum->average) * sumRuns) / all);
    sum->minimum = std::min(sum->minimum, source.minimum);
    sum->maximum = std::max(sum->maximum, source.maximum);
}

void MergeProfileBlock(const ProfRec& source, ProfRec* destinationInOut, bool withMemory, bool summing)
{
    // A record without runs has a shortest time of 0, which would win the comparison below.
    if (!source.runs)
        return;
    // For the same reason an empty destination is overwritten, not merged: its zeros would stay as
    // the minimum for good.
    if (!destinationInOut->runs) {
        *destinationInOut = source;
        return;
    }
    // Only the entries before kShortest are sums; the two after them are extremes and have to be
    // compared.
    for (int32_t i = 0; i < ProfRec::kShortest; i++)
        Add(&destinationInOut->times[i], source.times[i]);
    _HRTime *const shortest = &destinationInOut->times[ProfRec::kShortest], *const longest = &destinationInOut->times[ProfRec::kLongest];
    if (HRTimeCompare(&source.times[ProfRec::kShortest], shortest) < 0)
        *shortest = source.times[ProfRec::kShortest];
    if (HRTimeCompare(&source.times[ProfRec::kLongest], longest) > 0)
        *longest = source.times[ProfRec::kLongest];
    if (withMemory) {
        MergeFigures(source.bytes, source.runs, &destinationInOut->bytes, destinationInOut->runs, summing);
        MergeFigures(source.blocks, source.runs, &destinationInOut->blocks, destinationInOut->runs, summing);
    }
    // Comes last, because MergeFigures needs the old number of runs as the weight of the old
    // average.
    destinationInOut->runs += source.runs;
}

ProfStats::Site* FindOrClaimCallEntry(ProfStats* stats, int32_t node)
{
    // Entries are claimed from the front and new ones are appended at the back, so an entry that
    // already belongs to the node is met before the first unused one.
    const auto found = std::find_if(stats->sites.begin(), stats->sites.end(), [=](auto& site) { return site.key == node || !site.key; });
    if (found == stats->sites.end())
        return nullptr;
    found->key = node;
    return &*found;
}

// -- The end of a run

namespace {

class EndedRun {
public:
    explicit EndedRun(DSHeader* header) : m_header(header), m_stats(header->profile) {}

    // The order matters: SumClocks sets the number of runs to 1, without which the merges would
    // ignore this run, and the total needs the callees' time that AddCalls and AddGlobalAccesses
    // gather.
    void Fold()
    {
        SumClocks();
        if (gKQProfile.withMemory)
            MeasureMemory();
        AddCalls();
        AddGlobalAccesses();
        Time(ProfRec::kTotal) = HRTimeSum(&Time(ProfRec::kOwn), &Time(ProfRec::kCallees));
        MergeProfileBlock(m_run, &m_stats->runs, gKQProfile.withMemory, false);
        if (m_stats->call)
            MergeProfileBlock(m_run, m_stats->call, gKQProfile.withMemory, false);
    }

private:
    _HRTime& Time(ProfRec::Time which) { return m_run.times[which]; }

    void SumClocks()
    {
        for (size_t i = kQECallee; i < m_stats->clocks.size(); i++) {
            // Taking the clock and leaving zeros keeps this run's time out of the next one.
            const ElementClock clock = std::exchange(m_stats->clocks[i], {});
            Add(&Time(ProfRec::kElements), clock.own);
            Add(&Time(ProfRec::kGlobals), clock.global);
        }
        for (int32_t i = 0; i < 3; i++)
            Time(ProfRec::Time(ProfRec::kProfilers + i)) = std::exchange(m_stats->times[i], {});
        // Covers entries 0 to 4: the elements, the profiler's three times and the globals. They
        // must all be filled in by now.
        for (int32_t i = 0; i < ProfRec::kOwn; i++)
            Add(&Time(ProfRec::kOwn), Time(ProfRec::Time(i)));
        Time(ProfRec::kShortest) = Time(ProfRec::kLongest) = Time(ProfRec::kOwn);
        m_run.runs = 1;
    }

    void MeasureMemory()
    {
        int32_t blocks = 0, bytes = 0;
        DataSpaceMemoryUsage(m_header->owner, &blocks, &bytes);
        bytes += m_header->owner->m_block.size;
        if (blocks < m_stats->blocksAtStart || bytes < m_stats->bytesAtStart)
            DBG_REPORT(kDWarnInternal, "ProfileKQExit: backup object data size problem!");
        // Subtracts in 64 bits and stops at 0: 40 blocks now and 50 at the start give 0, where a
        // plain conversion to unsigned would give a huge number.
        const auto grown = [](int32_t now, int32_t atStart) { return uint32_t(std::max(int64_t(now) - atStart, int64_t(0))); };
        const uint32_t moreBytes = grown(bytes, m_stats->bytesAtStart), moreBlocks = grown(blocks, m_stats->blocksAtStart);
        m_run.bytes = {moreBytes, moreBytes, moreBytes};
        m_run.blocks = {moreBlocks, moreBlocks, moreBlocks};
    }

    ProfRec* RecordOf(const KQParamTable& call)
    {
        // Without a unit the call is identified by its node in the caller; otherwise by the real
        // unit behind the one in the table. Null means that there is no place for its figures.
        if (!call.unit) {
            ProfStats::Site* const site = call.keepsHeldUnits ? FindOrClaimCallEntry(m_stats, call.callerNode) : nullptr;
            return site ? &site->calls : nullptr;
        }
        const Gexon* const unit = ExecUnits().RealKQ(call.unit);
        const auto found = std::find_if(m_stats->callees.begin(), m_stats->callees.end(), [=](auto& callee) { return callee.unit == unit; });
        return found == m_stats->callees.end() ? nullptr : &found->calls;
    }

    // Makes room for more call sites. If there is no memory, the call sites without a place are left out.
    void MakeRoomForSites() noexcept
    {
        std::vector<ProfStats::Site>& sites = m_stats->sites;
        size_t missing = 0, free = 0;
        for (const ProfStats::Site& site : sites)
            free += site.key == 0;
        for (const KQParamTable* call = FirstCall(); call; call = call->next)
            missing += !call->unit && call->keepsHeldUnits &&
                       std::none_of(sites.begin(), sites.end(), [=](auto& site) { return site.key == call->callerNode; });
        try {
            // With 3 calls missing and 1 entry free, 2 entries are added. Two calls with the same
            // new node count twice, which merely leaves an entry unused.
            if (missing > free)
                sites.resize(sites.size() + missing - free);
        } catch (const std::bad_alloc&) {
        }
    }

    KQParamTable* FirstCall() const { return m_header->paramTable ? m_header->paramTable->next : nullptr; }

    void AddCalls()
    {
        // Has to precede the loop, since FindOrClaimCallEntry never adds entries, and growing the
        // vector may move the records that RecordOf points to.
        MakeRoomForSites();
        for (KQParamTable* call = FirstCall(); call; call = call->next) {
            ProfRec* const sum = call->profile ? RecordOf(*call) : nullptr;
            if (!sum)
                continue;
            MergeProfileBlock(*call->profile, sum, gKQProfile.withMemory, false);
            // The record may hold several runs of the callee; its total is their sum, so it is
            // added once. Clearing the record afterwards keeps these runs from being counted
            // again.
            Add(&Time(ProfRec::kCallees), call->profile->times[ProfRec::kTotal]);
            *call->profile = ProfRec();
        }
    }

    void AddGlobalAccesses()
    {
        for (GlobProfRec* access = m_header->globalAccesses; access; access = access->next) {
            // The time of this run goes to the callees, not to the unit's own time, and also to
            // the total of the access, which is kept from run to run.
            Add(&Time(ProfRec::kCallees), access->run);
            Add(&access->total, access->run);
            access->run = {};
        }
    }

    DSHeader* const m_header;
    ProfStats* const m_stats;
    ProfRec m_run;
};

}  // namespace

void ProfileKQBegin(DSHeader* profiledHeader)
{
    // The flag is set even if memory isn't measured. Further calls during the same run leave the
    // noted figures alone, until ProfileKQExit clears the flag.
    if (!std::exchange(profiledHeader->profile->hasBegun, true) && gKQProfile.withMemory)
        DataSpaceMemoryUsage(profiledHeader->owner, &profiledHeader->profile->blocksAtStart, &profiledHeader->profile->bytesAtStart);
}

void ProfileKQExit(DSHeader* header)
{
    if (!header->profile) {
        DBG_REPORT(kDPrintf, "!!! Called ProfileKQExit on DS with no profStats");
        return;
    }
    // Must happen before the folding, which reads only the time already added up and would discard
    // the start of a running clock.
    StopKQClock(ClockOf(&header->entry.callee), nullptr);
    EndedRun(header).Fold();
    header->profile->hasBegun = false;
}

void PostProfileUpdate()
{
    (void)Component<IJQMain>::Get().PostUserEvent(kProfileUpdateEvent, {}, 1);  // the next event has the same effect
}
