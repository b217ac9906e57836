// Good and bad libraries: which errors count for a library, and which objects are told.
#include "core/DebugStream.h"
#include "libraries/JQLibrary.h"
#include "libraries/LibraryRefs.h"
#include "linker/graph/LinkTable.h"
#include <algorithm>

int32_t JQLibrary::SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const
{
    if (const int32_t errors = DownLoadableLinkObj::SetSelfErrorsCORE(ownErrorObjs, secondary))
        return errors;
    const LinkRef* const ref = ContainerRef();
    if (!ref)
        return 0;
    LinkObj* const container = ref->GetRefee();
    if (!container)
        return ref->PatchStatusBad();
    if (!ownErrorObjs || FindLinkRefInList(container->GetRefs(), Identity(), LibToSubLibRef::kType, false))
        return 0;
    try {
        ownErrorObjs->insert(container);  // the container is at fault, because it doesn't list this library
    } catch (const std::bad_alloc&) {
        DBG_REPORT(kDWarnInternal, "Out of memory in JQLibrary::SetSelfErrorsCORE");
    }
    return 0;
}

MgErr JQLibrary::TellOwned(QuadChar refKind, LinkObj* subObj, LinkObjBadEnum state)
{
    std::vector<LinkRefWatcher> refs = WatchRefs(GetRefdBy(), refKind);
    if (state != kLinkObjBad)
        std::reverse(refs.begin(), refs.end());
    for (const LinkRefWatcher& ref : refs)
        if (ref.Get() && !ref.Get()->HasFlags(kRefExcluded))
            if (const MgErr err = ref.Get()->GetRefer()->HandleSubObjStateChange(subObj, state))
                return err;
    return kNoErr;
}

// Tells bad news to the library's refers first and to the libraries in it last; good news in the reverse order.
MgErr JQLibrary::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    const auto tellRefers = [&] { return DownLoadableLinkObj::TellRefersThatSubObjStateChanged(subObj, state); };
    const auto tellUnits = [&] {
        return m_suppressCount == 0 && ShouldPassThisSubObjToOwnedKQs(subObj) ? TellOwned(KQToLibRef::kType, subObj, state) : kNoErr;
    };
    const auto tellLibraries = [&] { return m_suppressCount == 0 ? TellOwned(SubLibToLibRef::kType, subObj, state) : kNoErr; };
    const bool isBad = state == kLinkObjBad;
    MgErr err = isBad ? tellRefers() : tellLibraries();
    if (!err)
        err = tellUnits();
    return err ? err : isBad ? tellLibraries() : tellRefers();
}
