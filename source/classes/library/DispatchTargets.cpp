/*
 * Starts at the reference from the member's class library to the member and reads the usages
 * recorded there. For each dispatched usage it finds the class API by the member's simple name,
 * then climbs through the parent APIs and collects the standard units that refer to them.
 */
#include "classes/library/DispatchTargets.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/UDClassLibrary.h"
#include "core/JQExcept.h"
#include "units/Gexon.h"

static void AddCallers(LinkObj* api, const Gexon* member, std::set<Gexon*>* units)
{
    for (LinkRefIterator refs(api->GetRefdBy(), kLinkBaseType); refs.More(); refs.Next()) {
        LinkObj* const refer = refs.Current()->GetRefer() ? refs.Current()->GetRefer()->GetRealLinkObj() : nullptr;
        Gexon* const unit = refer && refer->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(refer) : nullptr;
        // A method that dispatches to itself isn't listed as its own caller.
        if (unit && unit != member && IsStandardFamily(unit->Kind()))
            units->insert(unit);
    }
}

void CollectDispatchTargetsForDownload(Gexon* member, std::set<Gexon*>* units)
{
    if (DynamicDispatchTerminalIndex(member) < 0 || !member->m_linkObj)
        return;
    const LinkRef* const found = FindLinkRefInList(member->m_linkObj->GetRefdBy(), member->m_identity, UDClassLibToMemberKQLinkRef::kType, true);
    if (!found)
        return;
    const auto* const ref = static_cast<const UDClassLibToMemberKQLinkRef*>(found);
    for (const InvokeUsage usage : ref->GetUsageForLinkRef()) {
        MgErr err = kNoErr;
        UDClassAPILinkObj* api = IsDispatchedUsage(usage) ? ref->GetClassLibrary()->APIs().FindClassAPI(usage, member->m_identity.SimpleName(), &err) : nullptr;
        // A failed lookup ends the collection with an exception. Units added before that stay in
        // the set.
        OrThrow(err);
        for (; api; api = api->GetParentAPI())
            AddCallers(api, member, units);
    }
}
