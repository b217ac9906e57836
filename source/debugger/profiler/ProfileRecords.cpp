/*
 * Attaches records to data spaces, fills them while units run, and frees them. Threads collect
 * times in the clocks and global accesses of a data space; at the end of a run EndProfiledRun
 * settles them under the profile lock and also finds the record of the call in the caller. Links
 * between calls and records run both ways: a call's parameter table points to its sums inside
 * ProfStats, and ProfStats lists these tables, so that disposal can clear the pointers.
 */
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

// A second call keeps the existing mutex. UninitProfileLock resets the pointer, so the lock can be
// created again later.
MgErr InitProfileLock() { return gProfileMutex ? kNoErr : ThMutexCreate(&gProfileMutex, "profileMutex"); }
void UninitProfileLock() { ThMutexDestroy(std::exchange(gProfileMutex, nullptr)); }
AutoProfProtect::AutoProfProtect() : ThMutexHolder(gProfileMutex) {}

// -- Records

static void AddCallee(ProfStats* stats, Gexon* callee)
{
    // Stores the original of the callee, so that calls to its clones are found under one entry.
    if (IsStandardFamily(callee->Kind()))
        stats->callees.push_back({callee->GetOriginal(), {}});
}

static std::unique_ptr<ProfStats> NewStats(const DSHeader* header)
{
    auto stats = std::make_unique<ProfStats>();
    // The elements numbered below kQEFirstClump need clocks too: 10 clumps take 10 + kQEFirstClump
    // entries.
    stats->clocks.resize(header->clumpCount + kQEFirstClump);
    // Taken from the original, so that the lists of all clones start out in the same order. The
    // snapshot matches them by position.
    for (Gexon* callee : header->unit->GetOriginal()->m_callees)
        AddCallee(stats.get(), callee);
    return stats;
}

// Keeps the list itself and the memory figures. These need no reset: with accesses at 0, Note
// replaces them by the next value.
static void ForgetGlobalAccesses(DSHeader* header)
{
    for (GlobProfRec* access = header->globalAccesses; access; access = access->next) {
        access->run = access->total = {};
        access->accesses = 0;
    }
}

MgErr InitProfStats(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    if (header->profile || !header->unit || !IsStandardFamily(header->unit->Kind()))
        return kNoErr;
    return CodeOf([=] {
        // The allocations come before any change to the header. If one fails, the data space stays
        // without a record.
        std::unique_ptr<ProfStats> stats = NewStats(header);
        ForgetGlobalAccesses(header);
        for (KQParamTable* call = header->paramTable ? header->paramTable->next : nullptr; call; call = call->next)
            call->profile = nullptr;  // a clone starts with the pointer of its original
        const AutoProfProtect lock;
        // From here the header owns the record, until DisposeProfStats takes it back.
        header->profile = stats.release();
    });
}

void ForgetProfiledRuns(DataSpace* dataSpace)
{
    const AutoProfProtect lock;
    ProfStats* const stats = dataSpace->Header()->profile;
    if (!stats)
        return;
    stats->runs = {};
    for (ProfStats::Callee& callee : stats->callees)
        callee.calls = {};
    stats->sites.clear();
    // The current run counts from now on.
    stats->hasBegun = false;
    // The entries must stay, because the parameter tables of the calls point to their sums. Only
    // the sums are zeroed.
    for (ProfStats::Call& call : stats->calls)
        call.run = {};
    for (ElementClock& clock : stats->clocks)
        clock.own = clock.global = {};
    ForgetGlobalAccesses(dataSpace->Header());
}

MgErr DisposeProfStats(DataSpace* dataSpace)
{
    const AutoProfProtect lock;
    // Declared after the lock, so the record is freed while the lock is still held.
    const std::unique_ptr<ProfStats> stats(std::exchange(dataSpace->Header()->profile, nullptr));
    // A pointer left here would lead into freed memory, and RecordOfCall would take it for a valid
    // record.
    if (stats)
        for (const ProfStats::Call& call : stats->calls)
            call.record->profile = nullptr;
    return kNoErr;
}

void AddProfiledCallee(Gexon* caller, Gexon* callee)
{
    for (DataSpace* each = caller->m_execution.dataBlock; each; each = each->Header()->nextClone) {
        const AutoProfProtect lock;
        // A unit that is called in several places gets a single entry.
        if (ProfStats* const stats = each->Header()->profile; stats && std::ranges::count(stats->callees, callee->GetOriginal(), &ProfStats::Callee::unit) == 0)
            (void)CodeOf([=] { AddCallee(stats, callee); });  // without memory the calls of this unit aren't counted
    }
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
        // Goes through all clones, since their lists must keep the same length and order for the
        // snapshot.
        const auto found = std::ranges::find(stats->callees, callee->GetOriginal(), &ProfStats::Callee::unit);
        if (found != stats->callees.end())
            stats->callees.erase(found);
    }
}

// -- Runs

// Finds the caller's record in its data space. Compiled code may call with a copy of the record, but only the original exists as long as
// the profile.
static KQParamTable* OwnRecordOf(const QElement* caller)
{
    const auto* const call = static_cast<const KQParamTable*>(caller->paramTable);
    const KQParamTable* const own = call ? caller->dataSpace->paramTable : nullptr;
    KQParamTable* ofSameNode = nullptr;
    for (KQParamTable* each = own ? own->next : nullptr; each; each = each->next) {
        if (each == call)
            return each;
        // For a copy with callerNode 7, the record in the list with node 7 is used. Node 0
        // identifies nothing, so it never matches.
        if (call->callerNode && each->callerNode == call->callerNode)
            ofSameNode = each;
    }
    return ofSameNode;
}

// Returns the record in which the caller adds up the cost of this call, or null. At the end of the caller's run it is added to the run's
// costs.
static ProfRec* RecordOfCall(OrNull<const QElement*> caller, const DSHeader* called)
{
    // No record if the caller isn't measured, or if the calling element lies in the called data
    // space itself.
    ProfStats* const stats = caller && caller->dataSpace && caller->dataSpace != called ? caller->dataSpace->profile : nullptr;
    KQParamTable* const call = stats ? OwnRecordOf(caller) : nullptr;
    if (call && !call->profile)
        call->profile = &stats->calls.emplace_back(call, ProfRec()).run;
    return call ? call->profile : nullptr;
}

void EndProfiledRun(OrNull<const QElement*> caller, DSHeader* header)
{
    const AutoProfProtect lock;
    // Tested under the lock, as DisposeProfStats removes the record under it.
    if (!header->profile)
        return;
    (void)CodeOf([=] {  // without memory this run isn't counted
        header->profile->call = RecordOfCall(caller, header);
        ProfileKQExit(header);
    });
}

// -- Global variables

void ProfStartGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record)
{
    // The reading that stops the clump's clock also starts the access, so no time is lost or
    // counted twice.
    if (ElementClock* const clock = ClockOf(clump))
        StopKQClock(clock, record ? &record->start : &clock->globalStart);
}

void ProfStopGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record)
{
    ElementClock* const clock = ClockOf(clump);
    if (!clock)
        return;
    _HRTime now;
    (void)HRTimeGetNow(&now);
    const _HRTime start = std::exchange(record ? record->start : clock->globalStart, {});
    _HRTime& sum = record ? record->run : clock->global;
    // Zero means that no start was noted, for example because profiling began during the access.
    // No time is added then, but the access still counts.
    if (start.seconds) {
        const _HRTime took = HRTimeElapsed(&start, &now);
        sum = HRTimeSum(&sum, &took);
    }
    if (record)
        record->accesses++;
    // The clump's clock goes on from the moment the access ended: if the access lasts from 103 to
    // 110 ms, the clump is charged again from 110.
    clock->start = now;
}

// Adds a value to figures that cover "count" earlier ones. With average 10, count 2 and value 16
// the new average is (10 * 2 + 16) / 3 = 12. Fractions are dropped. The sum has 64 bits, as the
// product can exceed 32. At count 0 all three figures become the value.
static void Note(ProfRec::Figures* figures, uint32_t value, uint32_t count)
{
    const uint64_t sum = uint64_t(figures->average) * count + value;
    figures->average = uint32_t(sum / (uint64_t(count) + 1));
    figures->minimum = count ? std::min(figures->minimum, value) : value;
    figures->maximum = count ? std::max(figures->maximum, value) : value;
}

void UpdateGlobalAccessMemory(OrNull<const void*> data, const TDR& typeOrNone, GlobProfRec* record)
{
    if (!gKQProfile.withMemory || !data || !typeOrNone)
        return;
    int32_t blocks = 0, bytes = 0;
    CompleteDataSize(data, typeOrNone.DataSize(), typeOrNone, &blocks, &bytes);
    if (typeOrNone.IsString() || typeOrNone.IsArray() || typeOrNone.IsPath() || typeOrNone.IsJqVariant())
        bytes += typeOrNone.DataSize();  // only what the handle leads to has been counted
    // ProfStopGlobalAccess raises "accesses" only later, so here it is still the number of earlier
    // accesses, as Note expects.
    Note(&record->bytes, uint32_t(bytes), record->accesses);
    Note(&record->blocks, uint32_t(blocks), record->accesses);
}
