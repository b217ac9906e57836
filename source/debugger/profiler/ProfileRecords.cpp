#include "debugger/profiler/ProfileRecords.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/space/DataStats.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/profiling/KQProfile.h"
#include "units/Gexon.h"
#include <algorithm>
#include <memory>
#include <utility>

static ThMutex gProfileMutex;

MgErr InitProfileLock() { return gProfileMutex ? kNoErr : ThMutexCreate(&gProfileMutex, "profileMutex"); }
void UninitProfileLock() { ThMutexDestroy(std::exchange(gProfileMutex, nullptr)); }
AutoProfProtect::AutoProfProtect() : ThMutexHolder(gProfileMutex) {}

// -- Records

static std::unique_ptr<ProfStats> NewStats(const DSHeader* header)
{
    auto stats = std::make_unique<ProfStats>();
    stats->clocks.resize(header->clumpCount + kQEFirstClump);
    for (Gexon* callee : header->unit->GetOriginal()->m_callees)
        if (IsStandardFamily(callee->Kind()))
            stats->callees.push_back({callee->GetOriginal(), {}});
    return stats;
}

MgErr InitProfStats(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    if (header->profile || !header->unit || !IsStandardFamily(header->unit->Kind()))
        return kNoErr;
    return CodeOf([=] {
        std::unique_ptr<ProfStats> stats = NewStats(header);
        for (GlobProfRec* access = header->globalAccesses; access; access = access->next) {
            access->run = access->total = {};
            access->accesses = 0;
        }
        for (KQParamTable* call = header->paramTable ? header->paramTable->next : nullptr; call; call = call->next)
            call->profile = nullptr;  // a clone has its source's
        const AutoProfProtect lock;
        header->profile = stats.release();
    });
}

MgErr DisposeProfStats(DataSpace* dataSpace)
{
    const AutoProfProtect lock;
    const std::unique_ptr<ProfStats> stats(std::exchange(dataSpace->Header()->profile, nullptr));
    if (stats)
        for (const ProfStats::Call& call : stats->calls)
            call.record->profile = nullptr;
    return kNoErr;
}

void RemoveProfiledCallee(Gexon* caller, Gexon* callee)
{
    for (DataSpace* each = caller->m_execution.dataBlock; each; each = each->Header()->nextClone) {
        const AutoProfProtect lock;
        ProfStats* const stats = each->Header()->profile;
        if (!stats) {
            DBG_REPORT(kDPrintf, "ProfUnlinkUpdate: callerKQ=" << caller << "has no profStats!");
            continue;
        }
        const auto found = std::ranges::find(stats->callees, callee->GetOriginal(), &ProfStats::Callee::unit);
        if (found != stats->callees.end())
            stats->callees.erase(found);
    }
}

// -- Runs

// Where the caller adds up what its call has cost. Its own run takes that over when it ends.
static ProfRec* RecordOfCall(const QElement* caller, const DSHeader* called)
{
    ProfStats* const stats = caller && caller->dataSpace && caller->dataSpace != called ? caller->dataSpace->profile : nullptr;
    auto* const call = stats ? static_cast<KQParamTable*>(caller->paramTable) : nullptr;
    if (call && !call->profile)
        call->profile = &stats->calls.emplace_back(call, ProfRec()).run;
    return call ? call->profile : nullptr;
}

void EndProfiledRun(const QElement* caller, DSHeader* header)
{
    const AutoProfProtect lock;
    if (!header->profile)
        return;
    (void)CodeOf([=] {  // without memory this run isn't counted
        header->profile->call = RecordOfCall(caller, header);
        ProfileKQExit(header);
    });
}

// -- Global variables

void ProfStartGlobalAccess(QElement* element, GlobProfRec* record)
{
    if (ElementClock* const clock = ClockOf(element))
        StopKQClock(clock, record ? &record->start : &clock->globalStart);
}

void ProfStopGlobalAccess(QElement* element, GlobProfRec* record)
{
    ElementClock* const clock = ClockOf(element);
    if (!clock)
        return;
    _HRTime now;
    (void)HRTimeGetNow(&now);
    const _HRTime start = std::exchange(record ? record->start : clock->globalStart, {});
    _HRTime& sum = record ? record->run : clock->global;
    if (start.seconds) {
        const _HRTime took = HRTimeElapsed(&start, &now);
        sum = HRTimeSum(&sum, &took);
    }
    if (record)
        record->accesses++;
    clock->start = now;
}

static void Note(ProfRec::Figures* figures, uint32_t value, uint32_t count)
{
    const uint64_t sum = uint64_t(figures->average) * count + value;
    figures->average = uint32_t(sum / (uint64_t(count) + 1));
    figures->minimum = count ? std::min(figures->minimum, value) : value;
    figures->maximum = count ? std::max(figures->maximum, value) : value;
}

void UpdateGlobalAccessMemory(const void* data, const TDR& type, GlobProfRec* record)
{
    if (!gKQProfile.withMemory || !data || !type)
        return;
    int32_t blocks = 0, bytes = 0;
    CompleteDataSize(data, type.DataSize(), type, &blocks, &bytes);
    Note(&record->bytes, uint32_t(bytes), record->accesses);
    Note(&record->blocks, uint32_t(blocks), record->accesses);
}
