#include "components/PostWork.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "exec/calls/ResetList.h"
#include "exec/cleanup/RefCleanup.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "server/proxy/PxCallers.h"
#include "server/RefnumArray.h"
#include "server/refs/CallGate.h"
#include "server/refs/KQRef.h"
#include "server/refs/KQRefCloseBatch.h"
#include "server/refs/Opening.h"
#include "units/Gexon.h"
#include <algorithm>

constinit std::atomic<uint32_t> gMustPostThisKQRefRelease = 0;

constexpr KqroFlags kStays = kKqroIsThisMask | kKqroStaysOnRelease;

// Lets the application release the reference. Other threads than the main thread only post the release. They keep the lock for that,
// because the record, and the application itself, may be deleted as soon as the lock is released.
static MgErr LetAppRelease(uint32_t ref)
{
    const ThMutexHolder holder(ThIsStartUpThread() ? nullptr : gKQRefMutex);
    KQRef* const record = ResolveKQRef(ref);
    return record ? record->app->Release(record) : kNoErr;
}

MgErr KQRefRelease(uint32_t ref)
{
    const LettingGo reserve;
    if (ref && ref == gMustPostThisKQRefRelease)
        return PostKQRefRelease(ref);
    {
        const ThMutexHolder holder(gKQRefMutex);
        KQRef* const record = ResolveKQRef(ref);
        if (!record || record->kqroFlags & kKqroMarked)
            return kBadKQRefErr;
        if (record->kqroFlags & kStays)
            return kNoErr;
        const PausedCalls calls(*record);
        record->kqroFlags |= kKqroMarked;
        if (record->gate->Calls())
            return kNoErr;  // the last call releases the reference when it ends
    }
    return LetAppRelease(ref);
}

void KQRefReleaseProc(void* ref, void* unused, void* unused2, void* unused3) { (void)KQRefRelease(uint32_t(reinterpret_cast<uintptr_t>(ref))); }

MgErr KQRefPtrRelease(OrNull<uint32_t*> slot) { return slot && *slot ? KQRefRelease(std::exchange(*slot, 0)) : kNoErr; }

MgErr PostKQRefRelease(uint32_t refOrNone)
{
    return refOrNone ? PostWork<KQRefRelease>({.disturbs = Disturbs::kEvents}, refOrNone) : kNoErr;
}

MgErr KQRefArrayRelease(OrNull<const UHandle> refs)
{
    const KQRefCloseBatchManager batch;
    return RefnumArrayRelease(refs, KQRefRelease, CleanupOf(kReleaseKQRef));
}

MgErr RemoveAutoRefReleaseFlag(uint32_t ref)
{
    const ThMutexHolder holder(gKQRefMutex);
    if (KQRef* const record = ResolveKQRef(ref))
        record->kqroFlags &= ~kKqroAutoRelease;
    return kNoErr;
}

MgErr RemoveAutoRefArrayReleaseFlag(OrNull<const UHandle> refs) { return RefnumArrayRelease(refs, RemoveAutoRefReleaseFlag, nullptr); }

MgErr KQRefDestroyMessage(uint32_t ref)
{
    const LettingGo reserve;
    {
        const ThMutexHolder holder(gKQRefMutex);
        KQRef* const record = ResolveKQRef(ref);
        if (!record)
            return kNoErr;
        if (record->kqroFlags & kKqroReleasing)
            return kNoErr;
        const PausedCalls calls(*record);
        const uint32_t callCount = record->gate->Calls();
        const bool stays = record->kqroFlags & kStays;
        if (stays)
            record->kqroFlags |= kKqroMarked;  // marked even without calls, so that no new call begins
        const bool isThis = record->kqroFlags & kKqroIsThisMask, marked = record->kqroFlags & kKqroMarked;
        if (!stays && !(marked && callCount == 0))
            DBG_REPORT(kDWarn, "KQRefDestroyMessage: isThis=" << (isThis ? "T" : "F") << "; marked=" << (marked ? "T" : "F") << "; callCount=" << callCount);
        if (!marked || callCount)
            return kNoErr;  // the last call releases the reference when it ends
    }
    return LetAppRelease(ref);
}

// Removes the unit from a reference whose release may have to wait, so that the reference no longer looks for it. If a call still runs, the
// unit stays known until that call has been told to end. Without a data space the call can't be told, and isn't waited for.
static void ForgetUnit(uint32_t ref)
{
    const ThMutexHolder holder(gKQRefMutex);
    KQRef* record = nullptr;
    if (gKQRefJar.GetCookieInfo(ref, &record))
        return;
    const PausedCalls calls(*record);
    if (record->gate->Calls() && KQRefEffectiveDS(record, true))
        return;
    record->targetKQ = nullptr;
    record->targetDS = nullptr;
    record->dataSpaceOverride = nullptr;
}

// Returns a data space in which a call through one of the unit's references runs: the unit's own if a program calls, the proxy caller if
// outside code does. Returns null if no such call runs or is about to.
static DataSpace* FindCalled(const Gexon* unit)
{
    const ThMutexHolder holder(gKQRefMutex);
    for (const uint32_t ref : RefsOfKQ(unit)) {
        KQRef* record = nullptr;
        if (!gKQRefJar.GetCookieInfo(ref, &record) && record->gate->Calls())
            return IsPxCalled(record) ? record->proxyCaller : KQRefEffectiveDS(record, true);
    }
    return nullptr;
}

// A reference that is being reserved is about to be called, and the main thread returns to it.
bool KQIsCalledByRef(const Gexon* unit) { return FindCalled(unit) || std::ranges::any_of(RefsOfKQ(unit), GettingReady::IsRef); }

static void EndCall(DataSpace* called)
{
    constexpr int32_t kAndWait = 1;
    if (DSUnitKind(called->Header()) != kPxCallerKQ)
        return EndCallIn(called);
    ContextResetDataSpace(called, kAndWait);
    ThSleep(1);  // gives the call's thread time to leave the data space
}

// Ends all calls of the unit through references. Releasing the references prevents new calls; calls that began just before are ended, too.
static void EndCalls(const Gexon* unit)
{
    if (KQIsCalledByRef(unit))
        for (const uint32_t ref : RefsOfKQ(unit))
            (void)KQRefRelease(ref);
    while (DataSpace* const called = FindCalled(unit))
        EndCall(called);
}

static std::vector<uint32_t> RefsThatKnow(const Gexon* unit)
{
    const ThMutexHolder holder(gKQRefMutex);
    std::vector<uint32_t> refs = RefsOfKQ(unit);
    std::erase_if(refs, [=](uint32_t ref) {
        KQRef* record = nullptr;
        return gKQRefJar.GetCookieInfo(ref, &record) || record->targetKQ != unit;
    });
    return refs;
}

int32_t DisposeKQRefList(Gexon* unit)
{
    if (!unit->m_clientRefs.list)
        return 0;
    const LettingGo reserve;
    unit->SetPurgeability(false);
    for (std::vector<uint32_t> refs; !(refs = RefsThatKnow(unit)).empty();) {  // other references may be opened while the calls end
        StopRunsOf(refs);
        EndCalls(unit);
        for (auto ref = refs.rbegin(); ref != refs.rend(); ++ref) {
            KQRef* record = nullptr;
            EndRunOf(*ref);
            if (gKQRefJar.GetCookieInfo(*ref, &record))
                continue;
            (void)(record->kqroFlags & (kStays | kKqroMarked) ? KQRefDestroyMessage(*ref) : KQRefRelease(*ref));
            ForgetUnit(*ref);
        }
    }
    {
        const ThMutexHolder holder(gKQRefMutex);
        unit->m_clientRefs.list.reset();
        unit->m_clientRefs.uncounted = 0;
    }
    unit->SetPurgeability(true);
    return 0;
}
