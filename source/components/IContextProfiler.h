// Measures what the units of a context cost. The development host displays the results, which it gets over its
// protocol.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class IContextProfiler {
public:
    virtual void SetProfilerState(bool on, OrNull<JQContext*> context) {}
    virtual MgErr CollectProfileData(JQContext* context) { return kNotSupportedErr; }
    virtual uint32_t ProfileDataSize(JQContext* context) { return 0; }  // size of the collected data
    virtual void WriteProfileData(uint8_t* buffer, uint32_t size, JQContext* context) {}

    virtual MgErr DisposeProfStats(DataSpace* dataSpace) { return kNoErr; }  // call before deleting the data space
    virtual void ProfLinkUpdate(Gexon* caller, Gexon* callee) {}
    virtual void ProfUnlinkUpdate(Gexon* caller, Gexon* callee) {}
};
