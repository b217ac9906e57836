// Tells related classes whether a class is good or bad: a bad class makes its children bad, and they make it bad.
#include "classes/api/MemberLinkRefs.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "core/JQExcept.h"

// News that a class is bad is passed to its refers first, then to its children and its parent. Good news takes the opposite order.
MgErr UDClassLibrary::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    const auto tellRefers = [&] { return JQLibrary::TellRefersThatSubObjStateChanged(subObj, state); };
    const auto tellParent = [&] {
        const LinkRef* const toParent = GetInheritsRef();
        return toParent && toParent->GetRefee() && !toParent->HasFlags(kRefExcluded) ? toParent->GetRefee()->HandleSubObjStateChange(subObj, state) : kNoErr;
    };
    const bool isBad = state == kLinkObjBad;
    MgErr err = isBad ? tellRefers() : tellParent();
    if (!err)
        err = TellOwned(UDClassLibInheritsLinkRef::kType, subObj, state);
    return err ? err : isBad ? tellParent() : tellRefers();
}

MgErr UDClassAPILinkObj::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    for (const LinkRefWatcher& ref : WatchRefs(GetRefdBy(), kLinkBaseType)) {
        if (!ref.Get() || ref.Get()->HasFlags(kRefExcluded) || !ref.Get()->DoesBadRefeeCauseBadRefer())
            continue;
        LinkObj* const refer = ref.Get()->GetRefer() ? ref.Get()->GetRefer()->GetRealLinkObjForErrReport() : nullptr;
        if (const MgErr err = refer ? refer->HandleSubObjStateChange(subObj, state) : kNoErr)
            return err;
    }
    return kNoErr;
}

MgErr UDClassLibrary::RecalculateSetOfBadSubObjs()
{
    if (HasFlags(kObjFrozen))
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        LinkObjSet toRevisit;
        for (const UDClassLibrary* const child : ChildLibraries())
            if (const MgErr err = child->AddBadSubObjsAndSelfToSet(&toRevisit))
                return err;
        return RecalculateSetOfBadSubObjsCore(&toRevisit);
    });
}

// Returns the class that has replaced this one, or the class itself. Returns null if that is only a placeholder, which keeps data for a
// class.
static OMUDClass* CurrentClass(OrNull<OMUDClass*> cls)
{
    return cls && !cls->Successor()->IsPlaceholder() ? cls->Successor() : nullptr;
}

template <class Tell> static MgErr TellAPIs(const std::set<UDClassAPILinkObj*>& apis, MgErr first, Tell tell)
{
    const std::vector<LinkObjWatcher> watched(apis.begin(), apis.end());
    for (const LinkObjWatcher& api : watched)
        if (api.Get())
            if (const MgErr err = tell(api.Get()); !first)
                first = err;
    return first;
}

MgErr UDClassLibrary::TellRefersIChanged()
{
    const MgErr err = JQLibrary::TellRefersIChanged();
    const MgErr first = TellAPIs(m_apis.All(), err, [](LinkObj* api) { return api->TellRefersIChanged(); });
    m_parentClass = CurrentClass(m_parentClass);
    m_class = CurrentClass(m_class);
    return first;
}

MgErr UDClassLibrary::TellRefersMyAccessScopeChanged()
{
    const MgErr err = JQLibrary::TellRefersMyAccessScopeChanged();
    return TellAPIs(m_apis.All(), err, [](LinkObj* api) { return api->TellRefersMyAccessScopeChanged(); });
}
