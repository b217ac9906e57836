/*
 * Ties a class library to the library of its parent class and keeps the child's parent class in
 * step with it. The child library is the refer and the parent library the refee. Loading finds the
 * parent library, LinkObjMatch decides whether it is acceptable, and PatchCore then passes the
 * parent's class on to the child. Later changes of the parent arrive through RefeeChanged and
 * RefeeAccessScopeChanged.
 */
#include "classes/api/MemberLinkRefs.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "core/DebugStream.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LoadState.h"

UDClassLibInheritsLinkRef::UDClassLibInheritsLinkRef(const LinkIdentity& parent, UDClassLibrary* library) : LinkKind(parent, library, nullptr)
{
    library->InheritsBy(this);
}

UDClassLibrary* UDClassLibInheritsLinkRef::GetClassLibrary() const { return static_cast<UDClassLibrary*>(GetRefer()); }
UDClassLibrary* UDClassLibInheritsLinkRef::GetParentLibrary() const { return static_cast<UDClassLibrary*>(GetRefee()); }

// A class can't be its own ancestor. If a damaged file says so, the class gets no parent; otherwise walks up or down the tree would never
// end.
int32_t UDClassLibInheritsLinkRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    // The type test must come first, since the cast relies on it. Example: if A already inherits
    // from B and B's file names A as its parent, A is refused here.
    if (!object->InheritsFrom(UDClassLibrary::kType) || static_cast<UDClassLibrary*>(object)->InheritsFromLibrary(GetClassLibrary()))
        return kNoMatch;
    return LinkKind::LinkObjMatch(object, load);
}

// A load that has to wait isn't a failure, so it returns kNoErr.
MgErr UDClassLibInheritsLinkRef::PossiblyLoadRefeeIfReferComplete(LoadState* load) { return MayLoadNow() ? LoadRefee(load) : kNoErr; }

MgErr UDClassLibInheritsLinkRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    const LinkIdentity parent = Identity();  // a copy: this reference may be deleted meanwhile
    const LinkObj* const library = LoadLibraryForRef(&err, parent, load);
    // A library that was found but isn't a class library can't be a parent, so this result takes
    // precedence over err.
    return library && !library->InheritsFrom(UDClassLibrary::kType) ? kCorruptErr : err;
}

// Gives the child its class as soon as the parent has one.
static MgErr TakeParentClass(UDClassLibrary* child, OrNull<OMUDClass*> parentClass)
{
    if (!parentClass)
        return kNoErr;
    child->SetParentClass(parentClass);
    ScopedLoadState load(child->Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
    return ClassCreation::UDClassPatchAll(load.Get());
}

MgErr UDClassLibInheritsLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    UDClassLibrary* const child = GetClassLibrary();
    // Compared before the base class patches, because afterwards GetRefee() may already return the
    // new parent.
    const bool changes = newRefee != GetRefee();
    const MgErr err = LinkKind::PatchCore(newRefee);
    // This happens even if patching failed, so that the child doesn't hold on to the class of a
    // parent that it is losing.
    if (!newRefee)
        child->SetParentClass(nullptr);
    if (err || !newRefee)
        return err;
    const bool isBuilt = child->GetClass() && !child->GetClass()->IsPlaceholder();
    // Patching the same parent again does nothing if the child's class is built. If the parent is
    // another one, or the child has no class or just a placeholder, the child takes the parent's
    // class.
    return isBuilt && !changes ? kNoErr : TakeParentClass(child, static_cast<UDClassLibrary*>(newRefee)->GetClass());
}

MgErr UDClassLibInheritsLinkRef::RefeeChanged()
{
    UDClassLibrary* const child = GetClassLibrary();
    OMUDClass* const parentClass = GetParentLibrary() ? GetParentLibrary()->GetClass() : nullptr;
    if (!parentClass && child->GetClass())
        DBG_REPORT(kDWarn, "Lib's udclass should be NULL. We don't expect parent to become placeholder unless we've already been made a placeholder.");
    child->SetParentClass(parentClass ? parentClass->Successor() : nullptr);
    (void)child->TestIfSelfChangedGoodBadState();
    return LinkKind::RefeeChanged();
}

// The parent remains the same here, so its class isn't set again. Just the child's good or bad
// state is tested, as it may depend on the access.
MgErr UDClassLibInheritsLinkRef::RefeeAccessScopeChanged()
{
    (void)GetClassLibrary()->TestIfSelfChangedGoodBadState();
    return kNoErr;
}
