/*
 * Keeps the list of probes of a data space and finds the values of its signals. The list starts at
 * the header's probeUnits, is linked through m_probe.next and changes under the header's
 * entry.rights. HookProbe puts a probe in front and flags the node's clump; UnhookProbe undoes
 * this, stops a smart probe and releases it, at once if it has ended and otherwise through posted
 * work. The hold that HookProbe puts on a smart probe is given back by that release.
 */
#include "services/probes/ProbeSupport.h"
#include "components/IProbeRuntime.h"
#include "components/PostWork.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/threads/ThMutex.h"
#include "diagnostics/DebugTools.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/panel/StatusLock.h"
#include "services/probes/SmartProbes.h"
#include "types/core/DSTM.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"

// A simple probe has two terminals: its answer and its value.
static bool IsSimple(const KQParamTable* table) { return table->count == 2; }
// A table with 2 entries gives 0 here and 1 for the value; any other gives 3 and 11, even if it is
// shorter. Compare the index with the table's count before using it.
int32_t GetProbeBreakParmIdx(const KQParamTable* table) { return IsSimple(table) ? 0 : 3; }
int32_t GetProbeValueParmIdx(const KQParamTable* table) { return IsSimple(table) ? 1 : 11; }

static DSHeader* HeaderOf(OrNull<DataSpace*> dataSpace) { return dataSpace ? dataSpace->Header() : nullptr; }

// Compares addresses and never reads through `unit`, so it can also be asked about a probe that
// may have been deleted.
bool ListsProbe(OrNull<const DSHeader*> header, const Gexon* unit)
{
    const auto* probe = header ? static_cast<const Gexon*>(header->probeUnits) : nullptr;
    while (probe && probe != unit)
        probe = probe->m_probe.next;
    return probe;
}

bool IsProbeOfTestSetKQ(OrNull<const Gexon*> unit)
{
    if (!unit || unit->Kind() != kProbeKQ || !unit->GetContext())
        return false;
    // Looks only at the main data space of each member, not at its clones.
    for (TestSetIterator member(unit->GetContext()); member; ++member)
        if (ListsProbe(HeaderOf((*member)->m_execution.dataBlock), unit))
            return true;
    return false;
}

void HookProbe(Gexon* probe, OrNull<DataSpace*> probed, int32_t nodeOrNone, int32_t signal)
{
    // A probe has a single link, so it can be on one list only and must leave the old one first.
    if (probe->m_probe.dataSpace)
        UnhookProbe(probe, IProbeRuntime::kTimeToEndMs);
    // Has to follow UnhookProbe, which sets this flag.
    probe->m_flags5 &= ~kKQProbeMayGo;
    probe->m_probe.dataSpace = probed;
    probe->m_probe.clump = nodeOrNone;
    probe->m_probe.signal = signal;
    DSHeader* const header = HeaderOf(probed);
    // Without a data space the probe only remembers node and signal; it is on no list and isn't
    // held.
    if (!header)
        return;
    {
        const ThMutexHolder lock(header->entry.rights);  // the unit's clumps read the list under this lock
        probe->m_probe.next = static_cast<Gexon*>(header->probeUnits);
        header->probeUnits = probe;
    }
    // Both steps have a counterpart: TakeOffList counts the probe down again, and ReleaseProbe
    // makes it purgeable.
    if (probe->Kind() == kStandardKQ) {
        CountSmartProbes(1);
        probe->SetPurgeability(false);
    }
    if (header->unit && !(header->unit->m_instrState & kKQNeedsCompile))
        Component<IDebuggee>::Get().ChangeProbeFlag(header, nodeOrNone, kHasProbes, true);
}

// Returns false if the probe wasn't on the list.
static bool TakeOffList(DSHeader* header, Gexon* probe)
{
    const ThMutexHolder lock(header->entry.rights);
    // The search for the predecessor below has no test for the end of the list, so it relies on
    // this one.
    if (!ListsProbe(header, probe))
        return false;
    auto* before = static_cast<Gexon*>(header->probeUnits);
    if (before == probe) {
        header->probeUnits = probe->m_probe.next;
    } else {
        while (before->m_probe.next != probe)
            before = before->m_probe.next;
        before->m_probe.next = probe->m_probe.next;
    }
    probe->m_probe.next = nullptr;
    if (probe->Kind() == kStandardKQ)
        CountSmartProbes(-1);
    // The flag belongs to the clump, not to the signal, so it stays while another probe has the
    // same clump. With probes on clumps 4, 4 and 7, removing one of the first two changes no flag,
    // but removing the third clears that of 7.
    const auto* other = static_cast<const Gexon*>(header->probeUnits);
    while (other && other->m_probe.clump != probe->m_probe.clump)
        other = other->m_probe.next;
    if (!other)
        Component<IDebuggee>::Get().ChangeProbeFlag(header, probe->m_probe.clump, kHasProbes, false);
    return true;
}

// -- Probes that still run. They stay reserved and loaded until they have ended.

static bool StillRuns(const LinkObjWatcher* detached)
{
    // The watcher stands in for a pointer, because the probe may be deleted while the work is
    // pending. A deleted probe counts as ended, and ReleaseEnded then returns without touching it.
    const Gexon* const probe = GetKQFromLinkObj(detached->Get());
    return probe && probe->m_execution.dataBlock && IsBeingReset(probe->m_execution.dataBlock);
}

static void ReleaseProbe(Gexon* probe, bool isHeld)
{
    UnreserveProbe(probe);
    if (isHeld)
        // Set last: while this thread waits for the probe's end it may run other work, which could unload a purgeable probe.
        probe->SetPurgeability(true);
}

static void ReleaseEnded(std::unique_ptr<LinkObjWatcher> detached, bool isHeld)
{
    Gexon* const probe = GetKQFromLinkObj(detached->Get());
    if (!probe)
        return;
    ReleaseProbe(probe, isHeld);
    if (!probe->m_probe.dataSpace)  // otherwise a host has attached it again
        PostPurgeKQ(probe, kPurges);
}

static void ReleaseOnceItEnds(Gexon* probe, bool isHeld)
{
    // CodeOf turns a failed allocation into an error code. The probe then simply keeps its
    // reservation and its hold.
    const MgErr err = CodeOf([&] {
        OrThrow(PostWork<ReleaseEnded, StillRuns>({.disturbs = Disturbs::kCalls}, std::make_unique<LinkObjWatcher>(probe->m_linkObj), isHeld));
    });
    if (err)
        DBG_REPORT(kDWarn, probe << " remains loaded, because memory is short");
}

void UnhookProbe(Gexon* probe, uint32_t patienceMs)
{
    // Must be determined before m_probe.dataSpace is cleared, since IsSmartProbe depends on it.
    const bool isSmart = IsSmartProbe(probe);
    if (!isSmart && IsStandardFamily(probe->Kind()))
        return;
    if (!isSmart && probe->Kind() != kProbeKQ) {
        DBG_REPORT(kDWarnInternal, "unexpected KQ type in UnHookProbe");
        return;
    }
    probe->m_flags5 |= kKQProbeMayGo;
    if (!probe->m_probe.dataSpace)
        return;
    DSHeader* const header = HeaderOf(probe->m_probe.dataSpace);
    if (!header || header->tag != kDSHeaderTag) {
        DBG_REPORT(kDWarnInternal, "bad DS handle in UnhookProbe");
        return;
    }
    const LettingGo reserve;
    // The probe leaves the list before it is stopped, so that the probed unit's clumps can't start
    // it again. It is only held if it was on the list, which keeps the two calls of
    // SetPurgeability in balance.
    const bool isHeld = TakeOffList(header, probe) && isSmart;
    const bool hasEnded = !isSmart || StopSmartProbe(probe, patienceMs);
    // Cleared before ReleaseProbe: UnreserveProbe keeps the reservation as long as the probed data
    // space is reserved, and null counts as not reserved.
    probe->m_probe.dataSpace = nullptr;
    if (!hasEnded && patienceMs)
        TellUser(probe->m_identity.SimpleName() + " was taken off its wire and stopped, but doesn't end: it can't be removed until it has.", kDPrintf);
    if (!hasEnded)
        ReleaseOnceItEnds(probe, isHeld);
    else if (isSmart)
        ReleaseProbe(probe, isHeld);
}

void MarkProbePanelElements(Gexon* probe)
{
    probe->m_execution.SetDSFPHeapStatus(true, Recording::kOn);
    DSHeader* const header = HeaderOf(probe->m_execution.dataBlock);
    for (int32_t i = 0; header && i < header->fpElementCount; i++) {
        const FPDCOInfoTableEntry* const element = DSFPElement(header, i);
        // A standard unit has only its elements on the connector marked; a probe of kind kProbeKQ
        // has all of them marked.
        if (!element || (probe->Kind() != kProbeKQ && element->connNum < 0))
            continue;
        FPDCOStatus* const status = DSFPStatus(header, element);
        const StatusLock lock(status);
        status->changedOnPanel = status->hasTransferData = 0;
        status->isPanelClient = 1;
    }
}

void* GetSignalDataPtr(int32_t signal, OrNull<DataSpace*> dataSpace, OrNull<TDR*> type, OrNull<int32_t*> hasSignalFlag)
{
    DSHeader* const header = HeaderOf(dataSpace);
    // Signals count from 1, so afterProbeCount is one more than the highest number: 5 means
    // signals 1 to 4.
    const bool exists = header && header->signals && 0 < signal && signal < header->afterProbeCount;
    // A missing signal becomes an empty entry, whose zero storage leads to a null type, a cleared
    // flag and a null result without further tests.
    const DSSignal found = exists ? header->signals[signal] : DSSignal{};
    if (type)
        *type = found.storage && header->typeMap ? header->typeMap->GetTME(found.type & INT32_MAX).GetTD() : TDR();
    if (hasSignalFlag)
        *hasSignalFlag = (found.storage & kSignalFlag) != 0;
    if (!found.storage)
        return nullptr;
    uint8_t* const place = DSData(header, int32_t(found.storage & kSignalOffset));
    // The place holds either the value itself or a pointer to it. In the second case the result
    // may be null although the signal exists.
    return found.storage & kSignalIsPointer ? *reinterpret_cast<void**>(place) : place;
}

void* GetAfterProbeDataPtr(int32_t signal, OrNull<DataSpace*> dataSpace)
{
    const DSHeader* const header = HeaderOf(dataSpace);
    const bool keeps = header && header->afterProbeOffsets && header->afterProbeBuffer && 0 < signal && signal < header->afterProbeCount;
    // An entry combines the offset in the buffer with the bit kSignalSeen. Without that bit
    // nothing has been recorded yet, and the result is null even if the offset is set.
    const uint32_t offset = keeps ? uint32_t(header->afterProbeOffsets[signal]) : 0;
    return offset & kSignalSeen ? *header->afterProbeBuffer + (offset & ~kSignalSeen) : nullptr;
}
