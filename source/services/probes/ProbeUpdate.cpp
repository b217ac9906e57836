/*
 * Brings new values from a running clump to the probes on its wires. NodeProbeUpdate lets
 * BroughtValues first wait for busy smart probes, then record the values if asked, then update
 * standard probes and finally start the smart ones. Standard probes go through ShownValue, which
 * locks the probed unit twice, once to copy the value and once to write it, and works without the
 * lock in between. RefreshProbe uses the same ways for the last recorded value. When
 * NodeProbeUpdate returns true, the clump may already run elsewhere.
 */
#include "services/probes/ProbeUpdate.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThMutex.h"
#include "data/space/TempDatum.h"
#include "diagnostics/MemoryFullInfo.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/running/RunStage.h"
#include "exec/systems/ExecObserver.h"
#include "services/probes/AfterProbes.h"
#include "services/probes/ProbeSupport.h"
#include "services/probes/SmartProbes.h"
#include "services/probes/ToProbeString.h"
#include "text/strings/LString.h"
#include "units/Gexon.h"
#include <boost/container/small_vector.hpp>
#include <vector>

static Gexon* FirstProbe(const DSHeader* header) { return static_cast<Gexon*>(header->probeUnits); }

// -- Standard probes: a value, and the same as text

namespace {

// Copies the value under the probed unit's lock, but makes its text without the lock, since printing calls other components. The probe may
// be deleted in between.
class ShownValue {
public:
    ShownValue(Gexon* probe, DataSpace* probed) : m_probe(probe), m_probed(probed), m_header(probed->Header()) {}

    MgErr Show(bool keptValue)
    {
        // Nothing to show is no error: the probe may have been detached, or the wire has no value
        // yet. A failed copy ends here too.
        if (!Take(keptValue))
            return kNoErr;
        // The text is made from the wire's own type, not from the type of the probe's control, so
        // it doesn't depend on the conversion below.
        const std::string text = MakeProbeString(m_type, m_value.GetData(), m_header->unit);
        AutoDSHandle<LStrHandle> printed;
        if (const MgErr err = SetLStrHandleText(printed.Slot(), text.data(), int32_t(text.size())))
            return err;
        // With equal types the copy goes to the control directly, and m_shown stays unused.
        if (!m_isAsItIs) {
            m_shown.Init(m_shownType);
            if (!m_shown.GetData())
                return kMemErr;
            if (const MgErr err = ConvertForProbe(m_type, m_value.GetData(), m_header->unit, m_shownType, m_shown.GetData()))
                return err;
        }
        return Put(m_isAsItIs ? m_value.GetData() : m_shown.GetData(), printed.Slot());
    }

private:
    // These are also the indexes of the two elements on the probe's panel, as DSFPElement takes
    // them.
    enum Control : int32_t { kValue, kText };

    DSHeader* ProbeHeader() const
    {
        // Call with the probed unit's lock held. The list is asked before m_probe is read, since
        // the probe may have been deleted while the lock was free.
        DataSpace* const own = ListsProbe(m_header, m_probe) ? m_probe->m_execution.dataBlock : nullptr;
        return own ? own->Header() : nullptr;
    }
    static TDR TypeOf(DSHeader* probe, int32_t control)
    {
        const FPDCOInfoTableEntry* const element = DSFPElement(probe, control);
        return element ? DCOValueType(probe, element) : TDR();
    }

    bool Take(bool keptValue)
    {
        const ThMutexHolder lock(m_header->entry.rights);
        DSHeader* const probe = ProbeHeader();
        m_shownType = probe ? TypeOf(probe, kValue) : TDR();
        if (!m_shownType)
            return false;
        const int32_t signal = m_probe->m_probe.signal;
        TDR type;
        // `type` describes the value as it is stored now, while m_type is the type the wire keeps.
        // They may differ, for instance when the wire only refers to data, so the copy below
        // converts from one to the other.
        const void* const value = GetProbedValue(m_probed, signal, keptValue, &type);
        if (!value)
            return false;
        m_type = GetKeptType(m_probed, signal);
        m_isAsItIs = m_type == m_shownType;
        m_value.Init(m_type);
        return m_value.GetData() && !CopyProbeValue(type, value, m_type, m_value.GetData());
    }

    MgErr Put(const void* value, const LStrHandle* text)
    {
        const ThMutexHolder lock(m_header->entry.rights);
        DSHeader* const probe = ProbeHeader();
        // The lock was free since Take, so the probe may be gone or its control may have another
        // type by now. The value was converted for m_shownType and would be misread as any other
        // type. It is dropped without an error.
        if (!probe || TypeOf(probe, kValue) != m_shownType)
            return kNoErr;
        const MgErr err = WriteDCOTransferData(probe, kValue, value, kTransferForced, nullptr, nullptr, 0);
        // The text is only written if the value was, and if the second element really is a string.
        return err || !TypeOf(probe, kText).IsStringOnly() ? err
                                                            : WriteDCOTransferData(probe, kText, text, kTransferForced, nullptr, nullptr, 0);
    }

    Gexon* const m_probe;
    DataSpace* const m_probed;
    DSHeader* const m_header;
    TDR m_type, m_shownType;
    bool m_isAsItIs = false;
    TempDatum m_value, m_shown;
};

}  // namespace

static void UpdateProbe(Gexon* probe, DataSpace* probed, bool keptValue)
{
    // Exceptions become codes here, so a probe that can't be updated doesn't disturb the running
    // clump.
    const MgErr err = CodeOf([&] { return ShownValue(probe, probed).Show(keptValue); });
    if (err == kMemErr)
        MMShowMemFullInfo(kMemFullProbe);
    else if (err)
        DBG_REPORT(kDWarn, "Error in function UpdateProbe(); err=" << err << " with a probe in " << probed->Header()->unit);
}

// -- Probes of the signals that a node has written

namespace {

// Handles one step of a clump: the signals from m_first to m_first + m_count - 1 that its node has
// just written.
class BroughtValues {
public:
    BroughtValues(int32_t first, int32_t count, DataSpace* dataSpace, QElement* clump)
        : m_first(first), m_count(count), m_dataSpace(dataSpace), m_header(dataSpace->Header()), m_clump(clump)
    {
    }

    bool Show(ProbeFlags flags)
    {
        boost::container::small_vector<Gexon*, 4> standard;
        bool hasSmartProbes = false;
        {
            const ThMutexHolder lock(m_header->entry.rights);
            // Checked before anything is recorded or shown, because a waiting clump repeats the
            // step and would do it twice. After a true result the clump may already run on another
            // thread, so nothing here may touch it.
            if (WaitsForBusyProbe())
                return true;
            if (flags & kKeepsValues)
                StoreAfterProbeValues(m_dataSpace, m_first, m_count);
            ForEachProbe([&](Gexon* probe) {
                if (IsSmartProbe(probe))
                    hasSmartProbes = true;
                else
                    standard.push_back(probe);
            });
        }
        // Runs after the lock is released, because printing a value must not hold it. The
        // collected pointers may be stale by then; ShownValue checks them against the list.
        for (Gexon* probe : standard)
            UpdateProbe(probe, m_dataSpace, false);
        // Smart probes come last, since starting them gives the clump away.
        return hasSmartProbes && RunSmartProbes();
    }

private:
    template <class Visit> void ForEachProbe(Visit visit) const
    {
        for (Gexon* probe = FirstProbe(m_header); probe; probe = probe->m_probe.next)
            if (probe->m_probe.signal >= m_first && probe->m_probe.signal - m_first < m_count)
                visit(probe);
    }

    // Returns true if the clump has to wait for a busy probe. It then repeats the whole step.
    bool WaitsForBusyProbe() const
    {
        const uint32_t stage = m_clump->stage;
        bool waits = false;
        m_clump->stage = kStageBeforeNode;  // set first: the clump may run again as soon as a probe has it on its list
        // Stops asking after the first probe that takes the clump, because the clump can be on one
        // probe's wait at a time. When the step is repeated, the remaining probes are asked again.
        ForEachProbe([&](Gexon* probe) { waits = waits || (IsSmartProbe(probe) && WaitForBusyProbe(probe, m_clump)); });
        // The stage is only restored if no probe took the clump; otherwise it may be in use by
        // another thread.
        if (!waits)
            m_clump->stage = stage;
        return waits;
    }

    // Once the last probe has been started, the clump's element belongs to the probes.
    bool RunSmartProbes() const
    {
        int32_t refused = 0;
        {
            // Collects the probes again, since some may have been taken off the list while the
            // lock was free.
            const ThMutexHolder lock(m_header->entry.rights);
            std::vector<Gexon*> smart;
            ForEachProbe([&](Gexon* probe) {
                if (IsSmartProbe(probe))
                    smart.push_back(probe);
            });
            if (smart.empty() || m_clump->isBeingStopped)
                return false;
            // The full count is entered before the first start: a probe may finish while others
            // are still being started, and must not bring the count to 0 early.
            ExpectProbes(m_clump, int32_t(smart.size()));
            TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, m_clump);
            m_clump->state = kQEBusy;
            // A probe that refuses will never report its end, so its share is counted off below.
            // With 3 probes and 1 refusal, the loop leaves 2 for the probes that run. If all
            // refuse, its last call queues the clump, and returning true is still right.
            for (Gexon* probe : smart)
                refused += !StartSmartProbe(probe, m_dataSpace, m_clump, false);
        }
        while (refused-- > 0)
            (void)ScheduleProbedQE(m_clump);
        return true;
    }

    const int32_t m_first, m_count;
    DataSpace* const m_dataSpace;
    DSHeader* const m_header;
    QElement* const m_clump;
};

}  // namespace

// Without memory the clump continues, and its probes aren't updated.
bool NodeProbeUpdate(int32_t firstSignalOrNone, int32_t count, DataSpace* dataSpace, QElement* clump, ProbeFlags flags)
{
    bool waits = false;
    if (firstSignalOrNone > 0 && count > 0)
        (void)CodeOf([&]() -> MgErr {
            waits = BroughtValues(firstSignalOrNone, count, dataSpace, clump).Show(flags);
            return kNoErr;
        });
    return waits;
}

bool RefreshProbe(OrNull<DataSpace*> dataSpace, int32_t signalOrNone, OrNull<Gexon*> probe)
{
    if (!dataSpace || !probe || signalOrNone < 1)
        return false;
    {
        // A smart probe is started under this lock, which protects the value it copies. For a
        // standard probe the lock ends with the block, since ShownValue takes it itself.
        const ThMutexHolder lock(dataSpace->Header()->entry.rights);
        if (!GetAfterProbeDataPtr(signalOrNone, dataSpace))
            return false;
        if (IsSmartProbe(probe))
            return StartSmartProbe(probe, dataSpace, nullptr, true);
    }
    UpdateProbe(probe, dataSpace, true);
    return true;
}
