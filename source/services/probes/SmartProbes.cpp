/*
 * Runs smart probes, which are standard units attached to a wire. StartSmartProbe copies the
 * wire's value into the probe's terminal and starts its data space; the clump that brought the
 * value waits in gWaiting until ScheduleProbedQE has been called once for each probe it expects.
 * StopSmartProbe frees that clump before it waits for the probe. Where two data spaces are locked,
 * the probed unit's lock is taken before the probe's own. The rest keeps the probes' reservations
 * in step with the probed unit and finds out whether a unit is called by a smart probe.
 */
#include "services/probes/SmartProbes.h"
#include "components/IEditor.h"
#include "core/DebugStream.h"
#include "core/threads/Lock.h"
#include "core/threads/ThMutex.h"
#include "exec/calls/ResetList.h"
#include "exec/calls/SynchGo.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "exec/panel/DCOCopy.h"
#include "exec/systems/ESystem.h"
#include "services/probes/AfterProbes.h"
#include "services/probes/ProbeSupport.h"
#include "units/Gexon.h"
#include "units/KQReservation.h"
#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <unordered_set>
#include <utility>
#include <vector>

static DSHeader* HeaderOf(const Gexon* unit)
{
    DataSpace* const dataSpace = unit->m_execution.dataBlock;
    return dataSpace ? dataSpace->Header() : nullptr;
}

// A standard unit is a smart probe only while it is attached, so the answer changes as soon as
// UnhookProbe clears the data space.
bool IsSmartProbe(OrNull<const Gexon*> unit) { return unit && unit->Kind() == kStandardKQ && unit->m_probe.dataSpace; }

// -- Terminals

static void PointAt(KQParamTable* table, int32_t terminal, void* value) { table->Params()[terminal] = {value, 0}; }

// The probe's answer may be stored where another terminal has its value.
static void* PlaceOfAnswer(DSHeader* probe, const FPDCOInfoTableEntry* answer, int32_t valueTerminal)
{
    const int32_t slot = answer->flags & kFPDCOBoundSlot;
    // The answer has storage of its own if it is its own parent or its slot lies outside the
    // table. Otherwise it shares the place that the table already has for that slot.
    if (IsOwnParent(answer) || slot >= probe->paramTable->count)
        return DSData(probe, answer->dataOffset);
    if (slot != valueTerminal)
        DBG_REPORT(kDWarnInternal, "bad probe inplace situation");
    return probe->paramTable->Params()[slot].value;
}

// Points the probe's terminals at the operate data, where TakeValue puts the probed value, or back
// at the elements' default places. Returns the index of the element for the value, or -1 if there
// is no table or no such element.
int32_t SetSmartProbeParams(DSHeader* probe, bool probedData)
{
    KQParamTable* const table = probe->paramTable;
    if (!table)
        return -1;
    const int32_t answerTerminal = GetProbeBreakParmIdx(table), valueTerminal = GetProbeValueParmIdx(table);
    int32_t valueElement = -1;
    for (int32_t i = 0; i < probe->fpElementCount; i++) {
        const FPDCOInfoTableEntry* const element = DSFPElement(probe, i);
        // The answer is left out here and done after the loop: its place may be the one of the
        // value terminal, whose pointer has to be set first, and elements can come in any order.
        if (!element || element->connNum < 0 || element->connNum >= table->count || element->connNum == answerTerminal)
            continue;
        PointAt(table, element->connNum, DSData(probe, probedData ? OperateOffset(element) : element->dataOffset));
        if (element->connNum == valueTerminal)
            valueElement = i;
    }
    // A table with 3 entries, for example, has no terminal 3, so its answer is skipped.
    const FPDCOInfoTableEntry* const answer = answerTerminal < table->count ? DSFPElementOfConnector(probe, answerTerminal) : nullptr;
    if (answer)
        PointAt(table, answerTerminal, PlaceOfAnswer(probe, answer, valueTerminal));
    return valueElement;
}

// -- Clumps that wait for probes

namespace {

// Counts for each clump how many probes it still waits for. The lock is held only for the access
// to the map, so these calls can be made with data spaces locked.
class WaitingElements {
public:
    void Expect(QElement* clump, int32_t count)
    {
        const std::lock_guard guard(m_lock);
        m_counts[clump] = count;
    }
    // Counts one probe as finished. Returns how many the clump still waits for; below 0 if it doesn't wait.
    int32_t TakeOne(QElement* clump)
    {
        const std::lock_guard guard(m_lock);
        const auto found = m_counts.find(clump);
        if (found == m_counts.end())
            return -1;
        const int32_t left = --found->second;
        // The entry goes away at 0, so a further call finds nothing and returns -1. Exactly one
        // caller thus sees 0 and queues the clump.
        if (!left)
            m_counts.erase(found);
        return left;
    }

private:
    Lock<"SmartProbes"> m_lock;
    std::map<QElement*, int32_t> m_counts;
};

}  // namespace

static WaitingElements gWaiting;

void ExpectProbes(QElement* clump, int32_t count) { gWaiting.Expect(clump, count); }

int32_t ScheduleProbedQE(QElement* clump)
{
    const int32_t left = gWaiting.TakeOne(clump);
    // Only 0 from TakeOne queues the clump. With 2 expected probes the first call returns 1, and
    // the second returns 0 and queues. A third would get -1 and also return 0, but queue nothing.
    if (left)
        return std::max(left, 0);
    if (clump->runner)
        EnqESystemRunQ(clump->runner->system, clump);
    else
        EnQRunQ(clump);
    return 0;
}

// -- Running

static bool IsBusy(const Gexon* probe)
{
    const DSHeader* const header = HeaderOf(probe);
    // The state is loaded atomically because ResetSmartProbes asks without holding the probe's own
    // lock.
    return header && (header->probedElement || __atomic_load_n(&header->goElement.state, __ATOMIC_ACQUIRE) != kQEIdle);
}

bool WaitForBusyProbe(Gexon* probe, QElement* clump)
{
    DSHeader* const header = HeaderOf(probe);
    if (!header)
        return false;
    const ThMutexHolder lock(header->entry.rights);
    // A probe has room for one waiting clump. If another is there already, the clump goes on, and
    // StartSmartProbe will refuse its value.
    if (header->probedElement || header->goElement.state == kQEIdle)
        return false;
    // Entered before the probe gets the clump, so that whoever finds it in probedElement also
    // finds its count.
    ExpectProbes(clump, 1);
    header->probedElement = clump;
    return true;
}

// Probes that accept values of any type get the address of the original value.
static void GiveAddress(DSHeader* probe, const void* value)
{
    constexpr int32_t kFullPattern = 12, kAddressTerminal = 6;
    const FPDCOInfoTableEntry* const element = probe->paramTable->count == kFullPattern ? DSFPElementOfConnector(probe, kAddressTerminal) : nullptr;
    const TDR type = element ? DCOValueType(probe, element) : TDR();
    // Only a 64-bit integer can take the address; with any other type, or without the terminal,
    // the probe runs without it.
    if (!type.IsInteger() || type.DataSize() != sizeof(int64_t))
        return;
    const auto address = int64_t(reinterpret_cast<uintptr_t>(value));
    std::memcpy(DSData(probe, OperateOffset(element)), &address, sizeof address);
}

static bool TakeValue(DSHeader* probe, int32_t element, const TDR& type, const void* value)
{
    const FPDCOInfoTableEntry* const place = DSFPElement(probe, element);
    void* const datum = DSData(probe, OperateOffset(place));
    if (CopyProbeValue(type, value, DCOValueType(probe, place), datum))
        return false;
    if (place->arrayView)
        FillArrayView(probe, place);
    // The slot gets the address of the array view if there is one, and otherwise that of the
    // copied value. The view was filled from the new value just before.
    if (place->valueSlot > 0)
        *DSDatum<void*>(probe, place->valueSlot) = place->arrayView ? DSData(probe, place->arrayView) : datum;
    GiveAddress(probe, value);
    return true;
}

bool StartSmartProbe(Gexon* probe, OrNull<DataSpace*> probed, OrNull<QElement*> clump, bool keptValue)
{
    DSHeader* const header = HeaderOf(probe);
    // A false result from here or from the tests below means that the probe won't report an end,
    // so a caller that counted on it must count it off itself.
    if (!header || !header->procs || IsCompileBad(header))
        return false;
    const ThMutexHolder lock(header->entry.rights);
    if (IsBusy(probe))
        return false;
    TDR type;
    const void* const value = GetProbedValue(probed, probe->m_probe.signal, keptValue, &type);
    const int32_t place = value ? SetSmartProbeParams(header, true) : -1;
    if (place < 0)
        return false;
    probe->m_flags5 &= ~kKQWaitsForValue;
    if (!TakeValue(header, place, type, value))
        return false;
    // Set only after the last step that can fail, so a refused clump never stays behind in the
    // probe, and before the start, so that the probe has it when it ends.
    header->probedElement = clump;
    GoDS(header->owner, probe->m_priority, 1);
    return true;
}

// -- Stopping

// Other threads may be about to release the probes, so they are held while they are reset.
void ResetSmartProbes(DSHeader* probed)
{
    std::vector<Gexon*> running;
    {
        const ThMutexHolder lock(probed->entry.rights);
        for (auto* probe = static_cast<Gexon*>(probed->probeUnits); probe; probe = probe->m_probe.next)
            if (IsSmartProbe(probe) && IsBusy(probe)) {
                // Only collected here; the resets follow after the lock is released.
                running.push_back(probe);
                probe->SetPurgeability(false);
            }
    }
    for (Gexon* probe : running) {
        // Looked up anew, since the probe may have lost its data space after the lock was
        // released.
        if (DSHeader* const header = HeaderOf(probe))
            (void)CodeResetMsg(header->owner, &header->goElement);
        probe->SetPurgeability(true);
    }
}

bool StopSmartProbe(Gexon* probe, uint32_t patienceMs)
{
    Component<IEditor>::Get().RemoveHiliteKQ(probe);
    DSHeader* const header = HeaderOf(probe);
    if (!header)
        return true;
    DataSpace* const dataSpace = header->owner;
    QElement* waiting;  // goes on at once, however long the probe takes
    {
        const ThMutexHolder lock(header->entry.rights);
        // Taking the clump out under the lock ensures that it is counted off once, either here or
        // at the probe's end.
        waiting = std::exchange(header->probedElement, nullptr);
        (void)SetSmartProbeParams(header, false);
    }
    if (waiting)
        (void)ScheduleProbedQE(waiting);
    (void)StopAndWait({dataSpace}, patienceMs);
    return !IsBeingReset(dataSpace);
}

// -- Reservation

static int32_t ReservedCount(const Gexon* unit) { return unit->m_execution.reservedCount + unit->m_execution.reservedCount2; }

static bool IsReserved(OrNull<DataSpace*> dataSpace)
{
    const DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    // A reservation of either the data space or its unit is enough.
    return header && (header->reservationCount || (header->unit && ReservedCount(header->unit) > 0));
}

static void Reserve(Gexon* probe, bool reserve)
{
    ReserveUnreserveKQ(probe, reserve);
    GetKQReservationInterface()->ReserveUnreserveDS(probe->m_execution.dataBlock, reserve);
}

void ReserveProbe(Gexon* probe)
{
    const GettingReady* const program = GettingReady::Current();
    // A probe that is already reserved is left alone, so repeated calls don't add up. It is also
    // only reserved if the probed unit is.
    if (!IsSmartProbe(probe) || ReservedCount(probe) || !IsReserved(probe->m_probe.dataSpace) || (program && program->WasStopped()))
        return;
    // A probe that is taken off its wire stops getting ready without its program. It also stops if the program does.
    const GettingReady own({.isAwaited = [=] { return !program || !program->WasStopped(); }});
    Reserve(probe, true);
}

void UnreserveProbe(Gexon* probe)
{
    // While the probed unit is still reserved, an attached probe keeps its reservation.
    if (ReservedCount(probe) > 0 && !IsReserved(probe->m_probe.dataSpace))
        Reserve(probe, false);
}

// Changed by HookProbe and TakeOffList; lets IsSubKQOfSmartProbe skip its search when no smart
// probe is attached.
static std::atomic<int32_t> gSmartProbes = 0;

void CountSmartProbes(int32_t delta) { gSmartProbes += delta; }

bool IsSubKQOfSmartProbe(Gexon* unit)
{
    if (!gSmartProbes)
        return false;
    // Climbs from the unit through its callers, beginning with the unit itself. The set ends the
    // search for units that call each other in a circle, and avoids going twice through a caller
    // that is reached by several paths.
    std::unordered_set<Gexon*> seen;
    std::vector<Gexon*> next{unit};
    while (!next.empty()) {
        Gexon* const caller = next.back();
        next.pop_back();
        if (!caller || !seen.insert(caller).second)
            continue;
        if (IsSmartProbe(caller))
            return true;
        next.insert(next.end(), caller->m_callers.begin(), caller->m_callers.end());
    }
    return false;
}
