/*
 * Forwards the callbacks about units, data spaces and their link objects to the linker's own
 * functions, and stores nothing.
 */
#include "linker/units/KQLinkerCallbacks.h"
#include "linker/graph/LinkTable.h"
#include "linker/units/DSLinkObj.h"
#include "linker/units/KQLinkObj.h"
#include "loading/KQLoad.h"
#include "units/Gexon.h"

LinkObj* KQLinkerCallbacks::GetLinkObj(DataSpace* dataSpace) { return dataSpace ? FindDSLinkObjForKQ(dataSpace) : nullptr; }
// Unlike the data space above, the unit must not be null.
LinkObj* KQLinkerCallbacks::GetLinkObj(Gexon* unit) { return unit->m_linkObj; }
Gexon* KQLinkerCallbacks::GetKQForLinkObj(const LinkObj* object) { return GetKQFromLinkObj(object); }
GenericList<DataSpace*>* KQLinkerCallbacks::GetMultiPubs(DSLinkObj* object) { return object->GetMultiPubs(); }

MgErr KQLinkerCallbacks::CreateKQLinkObj(Gexon* unit, const LinkIdentity& identity, QuadChar type)
{
    // The call needs its leading :: because this member hides the free function of the same name.
    // Only the error is returned.
    MgErr err = kNoErr;
    (void)::CreateKQLinkObj(&err, nullptr, unit, type, identity, false);
    return err;
}

LinkObj* KQLinkerCallbacks::KQLinkObj_Load(MgErr* err, const LinkIdentity& identity, QuadChar type, LoadState* load, LinkRef*)
{
    return KQLinkObj__Load(err, identity, type, load);
}
