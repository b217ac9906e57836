// Collects what the units of a context cost, for whoever displays it: the development host, over its protocol.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class IContextProfiler {
public:
    virtual void SetProfilerState(bool on, OrNull<JQContext*>) {}
    virtual MgErr CollectProfileData(JQContext*) { return kNotSupportedErr; }
    virtual uint32_t ProfileDataSize(JQContext*) { return 0; }  // of what was collected
    virtual void WriteProfileData(uint8_t* buffer, uint32_t size, JQContext*) {}

    virtual MgErr DisposeProfStats(DataSpace*) { return kNoErr; }  // before the data space goes
    virtual void ProfLinkUpdate(Gexon* caller, Gexon* callee) {}
    virtual void ProfUnlinkUpdate(Gexon* caller, Gexon* callee) {}
};
