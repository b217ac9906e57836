#include "objects/OMLinker.h"
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"

OMLinkerInterface* GetOMLinkerInterface() { return GetModularizationInterface<OMLinkerInterface>(); }

static MgErr Refuse(const char* operation)
{
    DBG_REPORT(kDWarn, operation << " : This function should never be called in this version of Quormex.");
    return kNotInThisSystemErr;
}

MgErr OMLinkerInterface::OMLinkerRemoveLinkRef(OMLinkerMgr* manager, BasicObject* refer, const TDROMId&) { return Refuse("OMLinkerRemoveLinkRef"); }
MgErr OMLinkerInterface::OMLinkerAddLinkRef(OMLinkerMgr* manager, ObjectHeap* heap, BasicObject* refer) { return Refuse("OMLinkerAddLinkRef"); }
MgErr OMLinkerInterface::OMLinkerLinkRefNeedsUpdate(OMLinkerMgr* manager, BasicObject* refer) { return Refuse("OMLinkerLinkRefNeedsUpdate"); }
