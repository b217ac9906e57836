/*
 * Releases references to units, and closes a unit when nothing needs it any more. ThisApp::Release
 * marks the reference under gKQRefMutex, so that one thread alone goes on, and the rest is done on
 * the main thread, at once or as posted work. If the unit still runs for the reference, that run
 * is only told to end, and GoOnWithRelease or FinishRelease take up the release afterwards. Then
 * the reservation is given up, the record is deleted and the unit may be closed.
 */
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "core/threads/ThThread.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "linker/close/CloseOperation.h"
#include "server/refs/KQRefCloseBatch.h"
#include "server/refs/Opening.h"
#include "server/refs/Unopened.h"
#include "server/ThisApp.h"
#include "units/Gexon.h"
#include "units/KQDisposal.h"
#include <algorithm>

// -- Marks of the unit that are only there because of its references

static bool AnyRefHas(const Gexon* unit, uint32_t flag)
{
    const ThMutexHolder holder(gKQRefMutex);
    return unit->m_clientRefs.list && std::ranges::any_of(*unit->m_clientRefs.list, [=](uint32_t ref) {
        KQRef* record = nullptr;
        return !gKQRefJar.GetCookieInfo(ref, &record) && record->kqroFlags & flag;
    });
}

static void ClearMarksOf(Gexon* unit, KqroFlags goneFlags)
{
    // A mark goes if the deleted reference had it and no remaining one does. Of two references
    // with kKqroMarkerA, the first release leaves kKQRefMarkerA set and the second clears it.
    const auto wasLast = [=](uint32_t flag) { return goneFlags & flag && !AnyRefHas(unit, flag); };
    if (wasLast(kKqroMarkerA))
        unit->m_flags6 &= ~kKQRefMarkerA;
    if (wasLast(kKqroMarkerB))
        unit->m_flags6 &= ~kKQRefMarkerB;
    if (!wasLast(kKqroMethodUse))
        return;
    unit->m_flags3 &= ~kKQRecordsDSNow;
    if (const DataSpace* const dataSpace = unit->m_execution.dataBlock)
        unit->m_execution.SetDSFPHeapStatus(dataSpace->Header()->fpHeapStatus, Recording::kOff);
}

static void ForgetThisKQRef(Gexon* unit, uint32_t ref, bool isThis)
{
    if (unit->m_clientRefs.own == ref) {
        unit->m_clientRefs.own = 0;
        return;
    }
    if (!isThis)
        return;
    // The unit's own entry didn't match, so the reference may be entered at one of the clones
    // instead.
    bool found = false;
    if (unit->m_clones)
        for (Gexon* clone : *unit->m_clones)
            if (clone->m_clientRefs.own == ref)
                clone->m_clientRefs.own = 0, found = true;
    if (!unit->HasClones())
        DBG_REPORT(kDPrintf, "Mysterious kKqroIsThisMask flag on kqro : has NO Clones");
    else if (!found)
        DBG_REPORT(kDPrintf, "Mysterious kKqroIsThisMask flag on kqro : Not for any of the Clones");
}

void KqroReleaseCore(KQRef* ref)
{
    Gexon* const unit = ref->targetKQ;
    // Copied first, as the record is gone after DeleteKQRefObj. The marks are cleared after that
    // call, so that the reference doesn't count as a holder of its own marks.
    const uint32_t number = ref->selfRef, flags = ref->kqroFlags;
    if (!DeleteKQRefObj(ref) && unit)
        DBG_REPORT(kDPrintf, "KqroReleaseCore: didn't find ref (" << number << ") in " << unit << "'s reflist!!");
    if (!unit)
        return;
    ForgetThisKQRef(unit, number, flags & kKqroIsThisMask);
    ClearMarksOf(unit, KqroFlags(flags));
}

// -- Closing the unit after the release

void CloseUnitWithoutRefs(Gexon* unit, bool noPrompt)
{
    constexpr int16_t kNeverClosed = 3;
    const LettingGo reserve;
    if (!IsFreeToClose(unit) || unit->Kind() == kNeverClosed || KQRefCloseBatchManager::CloseWasHandledByBatchInternal(unit, noPrompt, kOnlyUnconditional, true))
        return;
    const bool posts = IsInUse(unit->m_execution.GetKQExecState()) && !LinkObj::CloseOperation::GCloseOp().IsInProgress();
    if (KQRefCloseBatchManager::CloseWasHandledByBatchInternal(unit, noPrompt, kAnyBatch, posts))
        return;
    if (!posts)
        unit->Purge(0, noPrompt);
    else if (noPrompt)
        unit->Close(kPurges);
    else
        PostPurgeKQ(unit, kPurges);
}

void CloseUnopened(Gexon* unit)
{
    if (IsFreeToClose(unit))
        unit->Close(kPurges);
}

// Returns true for the first thread that releases the reference, false for all others.
static bool BeginRelease(KQRef* ref)
{
    const ThMutexHolder holder(gKQRefMutex);
    if (ref->kqroFlags & kKqroReleasing)
        return false;
    ref->kqroFlags |= kKqroReleasing;
    return true;
}

// Takes the number and not the record, because posted work may run when the reference is already
// gone; it then does nothing.
static void ReleaseOnMainThread(uint32_t number)
{
    const LettingGo reserve;
    KQRef* const ref = ResolveKQRef(number);
    // Only the preparation is stopped here. ReleaseAfterReservation posts this function again when
    // the attempt to reserve is over.
    if (GettingReady::IsRef(number))
        return GettingReady::StopRef(number);
    // A run that was told to end still uses its data space, so the record has to stay until the
    // run is over.
    if (!ref || StopRunOf(ref))
        return;
    Gexon* const unit = ref->targetKQ;
    // Both values are read now because KqroReleaseCore deletes the record.
    const bool mayClose = unit && !(ref->kqroFlags & (kKqroIsThisMask | kKqroNeverClosesUnit));
    const bool noPrompt = !(ref->refFlags & kKQRefPromptAtClose);
    (void)KqroUnreserveRef(ref);  // calls that are under way end with an error of their own
    KqroReleaseCore(ref);
    if (mayClose)
        CloseUnitWithoutRefs(unit, noPrompt);
}

static void PostRelease(uint32_t number)
{
    const LettingGo reserve;
    if (PostWork<ReleaseOnMainThread>({.disturbs = Disturbs::kEvents}, number))
        DBG_REPORT(kDWarn, "A reference to a unit can't be released, because memory is short");
}

static bool HasReleaseBegun(uint32_t ref, bool onlyReserved)
{
    const ThMutexHolder holder(gKQRefMutex);
    KQRef* record = nullptr;
    return !gKQRefJar.GetCookieInfo(ref, &record) && record->kqroFlags & kKqroReleasing && (!onlyReserved || record->reservation == kKQRefReserved);
}

// True if the release has begun but still waits for the end of a run.
static bool IsToBeReleased(uint32_t ref) { return HasReleaseBegun(ref, true); }

void ReleaseAfterReservation(uint32_t ref)
{
    if (HasReleaseBegun(ref, false))
        PostRelease(ref);
}

void GoOnWithRelease(uint32_t ref)
{
    if (IsToBeReleased(ref))
        PostRelease(ref);
}

void FinishRelease(uint32_t ref)
{
    if (IsToBeReleased(ref) && ref != gMustPostThisKQRefRelease)
        ReleaseOnMainThread(ref);
}

// Units are only deleted on the main thread, but programs release their references on any thread.
MgErr ThisApp::Release(KQRef* ref)
{
    // Read before the release is marked: from then on the main thread may delete the record
    // through FinishRelease.
    const uint32_t number = ref->selfRef;
    if (!BeginRelease(ref))
        return kNoErr;
    if (ThIsStartUpThread())
        ReleaseOnMainThread(number);
    else
        PostRelease(number);
    return kNoErr;
}
