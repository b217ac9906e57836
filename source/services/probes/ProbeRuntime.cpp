/*
 * Implements IProbeRuntime on top of the free functions for probes, so that callers reach them
 * through one object without state of its own. Most overrides only forward, some with a cast or a
 * flag test. The others add what the free functions leave to their caller: they search a data
 * space's list under its lock, check numbers from a host, or run hooking, marking, reserving and
 * refreshing in the order that these steps depend on.
 */
#include "services/probes/ProbeRuntime.h"
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DataSpace.h"
#include "services/probes/AfterProbes.h"
#include "services/probes/ProbeSupport.h"
#include "services/probes/ProbeUpdate.h"
#include "services/probes/SmartProbes.h"
#include "units/Gexon.h"

namespace {

class ProbeRunTimeIterface final : public IProbeRuntime {
    int32_t SetSmartProbeParams(DSHeader* header, bool probedData) override { return ::SetSmartProbeParams(header, probedData); }
    void ResetSmartProbes(DSHeader* header) override { ::ResetSmartProbes(header); }
    int32_t ScheduleProbedQE(QElement* clump) override { return ::ScheduleProbedQE(clump); }
    int32_t EnableAfterProbes(Gexon* unit) override { return EnableAfterProbesForDS(unit); }
    void DisposeAfterProbeFields(OrNull<DataSpace*> dataSpace) override { ::DisposeAfterProbeFields(dataSpace); }
    int32_t NodeProbeUpdate(int32_t firstSignalOrNone, int32_t count, DataSpace* dataSpace, QElement* clump, uint8_t probeFlags) override
    {
        return ::NodeProbeUpdate(firstSignalOrNone, count, dataSpace, clump, ProbeFlags(probeFlags));
    }
    int32_t IsSmartProbe(OrNull<const Gexon*> unit) override { return ::IsSmartProbe(unit); }
    int32_t GetProbedSignal(const Gexon* unit) override { return unit->m_probe.signal; }
    int32_t IsSubKQOfSmartProbe(int32_t& result, Gexon* unit) override { return result = ::IsSubKQOfSmartProbe(unit); }
    int32_t IsAfterProbesOn(Gexon* unit) override { return bool(unit->m_instrState & kKQAfterProbesOn); }
    void AfterProbesOff(Gexon* unit) override { unit->m_instrState &= ~kKQAfterProbesOn; }
    int32_t IsProbeOfTestSetKQ(OrNull<Gexon*> unit) override { return ::IsProbeOfTestSetKQ(unit); }
    int32_t GetProbeBreakParmIdx(KQParamTable* table) override { return ::GetProbeBreakParmIdx(table); }
    void UnhookProbe(Gexon* unit, uint32_t patienceMs) override { ::UnhookProbe(unit, patienceMs); }
    void ReserveProbe(Gexon* unit) override { ::ReserveProbe(unit); }
    void UnreserveProbe(Gexon* unit) override { ::UnreserveProbe(unit); }

    MgErr RunSmartProbe(DataSpace* dataSpace, int32_t signal) override
    {
        const DSHeader* const header = dataSpace->Header();
        // Held until the probe has been started, since the list may change and StartSmartProbe
        // reads the wire's value under this lock.
        const ThMutexHolder lock(header->entry.rights);
        auto* probe = static_cast<Gexon*>(header->probeUnits);
        while (probe && !(::IsSmartProbe(probe) && probe->m_probe.signal == signal))
            probe = probe->m_probe.next;
        if (probe)
            (void)StartSmartProbe(probe, dataSpace, nullptr, true);  // if the probe is busy, it is showing a newer value
        return kNoErr;
    }

    // Returns a copy of the value, since the wire may change while the code runs.
    void* GetProbeData(int32_t signal, OrNull<DataSpace*> dataSpace, TDR* type) override
    {
        void* const value = GetAfterProbeDataPtr(signal, dataSpace);
        *type = GetProbeDataType(GetKeptType(dataSpace, signal), value);
        return value;
    }

    // Checks node and signal, since they come from a host.
    MgErr HookProbe(Gexon* probe, DataSpace* dataSpace, uint32_t node, uint32_t signal) override
    {
        const DSHeader* const header = dataSpace->Header();
        // The unsigned arithmetic covers both ends of the range. With afterProbeCount 5, signals 1
        // to 4 pass, while 0 wraps to 4294967295 and fails. The test for more than 1 is needed
        // because a count of 0 would wrap as well and let nearly any signal pass.
        const bool exists = node < uint32_t(header->debugNodeCount) && signal - 1 < uint32_t(header->afterProbeCount) - 1 && header->afterProbeCount > 1;
        if (!exists || probe == header->unit || (probe->Kind() != kProbeKQ && probe->Kind() != kStandardKQ))
            return kArgErr;
        ::HookProbe(probe, dataSpace, int32_t(node), int32_t(signal));
        // Comes after HookProbe and before RefreshProbe: it clears hasTransferData, which would
        // discard a value that is already shown. ReserveProbe also needs the hooked state, since a
        // standard unit only counts as a smart probe once m_probe.dataSpace is set.
        MarkProbePanelElements(probe);
        ::ReserveProbe(probe);
        (void)RefreshProbe(probe->m_probe.dataSpace, int32_t(signal), probe);  // null if the data space was deleted while the probe got ready
        return kNoErr;
    }

    void DisposeProbeList(DataSpace* dataSpace) override
    {
        if (dataSpace->Header()->unit)
            PurgeProbes(dataSpace, 0);
    }

    void PurgeProbesOf(Gexon* unit, Bool32 direct) override
    {
        // Clones have probe lists of their own, so the whole chain is visited.
        for (DataSpace* each = unit->m_execution.dataBlock; each; each = each->Header()->nextClone)
            PurgeProbes(each, direct);
    }

    static void PurgeProbes(DataSpace* dataSpace, Bool32 direct)
    {
        // UnhookProbe takes the head off the list, so reading the head anew ends the loop. It has
        // to come before the purge, or the list would still lead to a unit that may be gone.
        while (auto* const probe = static_cast<Gexon*>(dataSpace->Header()->probeUnits)) {
            ::UnhookProbe(probe);
            (void)probe->MarkAndPurge(direct, 1);
        }
    }
};

}  // namespace

IProbeRuntime* GetProbeRuntime()
{
    static constinit ProbeRunTimeIterface runtime;
    return &runtime;
}
