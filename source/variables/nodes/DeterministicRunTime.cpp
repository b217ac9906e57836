#include "variables/nodes/DeterministicRunTime.h"
#include "core/DebugStream.h"
#include "core/IUnknown.h"

fq::hyx::Guid DeterministicRunTimeInterface::GetID() const { return fq::hyx::Guid(GuidOf("3A284698-7080-4E59-BD36-A55CEBBB268C")); }

MgErr DeterministicRunTimeInterface::Refuse()
{
    DBG_REPORT(kDWarn, "Time-triggered still implemented using Hexlet.  Why are we calling Reserve on the RTI?");
    return kNotImplementedErr;
}
