#include "server/ProjRef.h"
#include "exec/cleanup/RefCleanup.h"
#include "objects/JQObjClasses.h"
#include "server/JQTargetRef.h"
#include "server/RefnumArray.h"
#include "server/ThisApp.h"
#include <algorithm>

constinit CookieJar<ProjRef*> gProjRefJar;

constexpr int32_t kProviderClass = 93;

bool ProjRef::RefersToValidObject()
{
    return GetProjectItem() || GetPropBagItem() || GetScene() || GetProvider() || GetItemType() || GetCopyOperation() || GetCopyItem() ||
           GetCopyExpert() || GetCopyConflict() || GetFileViewTreeItem();
}

bool IsProjClassId(int32_t classId)
{
    // The classes of: project, item, variable, property bag, class library, provider, copy operation, item type, copied item, conflict,
    // expert, item of the files' view.
    constexpr int32_t kClasses[] = {73, 74, 81, 82, 85, kProviderClass, 94, 96, 97, 98, 99, 133};
    return std::ranges::any_of(kClasses, [&](int32_t base) { return JQObjClassInherits(classId, base); });
}

MgErr GetProjRef(uint32_t ref, ProjRef** out, bool validates)
{
    *out = nullptr;
    if (!ref || gProjRefJar.GetCookieInfo(ref, out))
        return kBadObjRefErr;
    return validates && !(*out)->IsProxy() && !(*out)->RefersToValidObject() ? kBadObjRefErr : kNoErr;
}

bool CompareProjRefs(uint32_t a, uint32_t b)
{
    ProjRef *first = nullptr, *second = nullptr;
    if (a == b)
        return true;
    if (GetProjRef(a, &first, false) || GetProjRef(b, &second, false) || !first || !second)
        return false;
    if (first->ClassId() == kProviderClass && second->ClassId() == kProviderClass)
        return first->GetProvider() == second->GetProvider();
    return first->GetProjectItem() == second->GetProjectItem();
}

MgErr ProjRefArrayRelease(OrNull<const UHandle> refs) { return RefnumArrayRelease(refs, ProjRefRelease, CleanupOf(kReleaseProjRef)); }

MgErr ThisApp::ReleaseProjRef(ProjRef*) { return kArgErr; }
MgErr ThisApp::DestroyProjRef(ProjRef*) { return kArgErr; }
MgErr ThisApp::ProjAttrVector(ProjRef*, int32_t, const PropertyCall&, VectorOutcome*) { return kArgErr; }
MgErr ThisApp::ProjDoMethod(ProjRef*, int32_t, const JQMethCallRec&, MethodOutcome*) { return kArgErr; }
MgErr ThisApp::TypeCastProjRef(ProjRef*, const TDR&, const TDR&, int32_t, OrNull<PStr**>, OrNull<PStr>, TypeCastAsyncRef**) { return kNotInThisSystemErr; }
