// Probes: displays that a development host attaches to the wires of a running unit.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class TDR;

class IProbeRuntime {
public:
    virtual int32_t SetSmartProbeParams(DSHeader* header, bool probedData) { return 0; }
    virtual void ResetSmartProbes(DSHeader* header) {}
    virtual int32_t ScheduleProbedQE(QElement* clump) { return 0; }
    // Returns kNoErr even if the wire has no smart probe.
    virtual MgErr RunSmartProbe(DataSpace* dataSpace, int32_t signal) { return kNoErr; }
    virtual int32_t EnableAfterProbes(Gexon* unit) { return 0; }
    virtual void DisposeAfterProbeFields(OrNull<DataSpace*> dataSpace) {}
    // probeFlags: the node's ProbeFlags (services/probes/ProbeSupport.h), added up.
    virtual int32_t NodeProbeUpdate(int32_t firstSignalOrNone, int32_t count, DataSpace* dataSpace, QElement* clump, uint8_t probeFlags) { return 0; }
    virtual int32_t IsSmartProbe(OrNull<const Gexon*> unit) { return 0; }
    // Value on the probe's wire; null if there is none yet.
    virtual void* GetProbeData(int32_t signal, OrNull<DataSpace*> dataSpace, TDR* type) { return nullptr; }
    virtual int32_t GetProbedSignal(const Gexon* unit) { return 0; }  // number of the wire that a smart probe shows
    virtual int32_t IsSubKQOfSmartProbe(int32_t& result, Gexon* unit) { return result = 0; }
    virtual int32_t IsAfterProbesOn(Gexon* unit) { return 0; }
    virtual void AfterProbesOff(Gexon* unit) {}
    virtual void DisposeProbeList(DataSpace* dataSpace) {}
    virtual int32_t IsProbeOfTestSetKQ(OrNull<Gexon*> unit) { return 0; }
    virtual int32_t GetProbeBreakParmIdx(KQParamTable* table) { return -1; }
    virtual void PurgeProbesOf(Gexon* unit, Bool32 direct) {}  // removes the probes attached to the unit
    // Attaches a probe's unit, just loaded, to a wire of the data space.
    virtual MgErr HookProbe(Gexon* probe, DataSpace* dataSpace, uint32_t node, uint32_t signal) { return kNotSupportedErr; }
    // Takes it off its wire. If it still runs, it is released once it has ended. Whoever may attach it again at once waits for that: the main
    // loop continues meanwhile, and may delete units.
    static constexpr uint32_t kTimeToEndMs = 1000;
    virtual void UnhookProbe(Gexon* unit, uint32_t patienceMs = 0) {}
    virtual void UnreserveProbe(Gexon* unit) {}
    virtual void ReserveProbe(Gexon* unit) {}
};
