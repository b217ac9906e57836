/*
 * Loads the control that describes a class's private data and ties it to the class's library.
 * LoadRefeeInternal uses a control that is already in memory, or else unpacks the image that the
 * library holds. PatchCore then records the control in the library, makes the library its owner
 * and, unless creation is blocked, marks the class as waiting to be created. Unbinding clears both
 * links.
 */
#include "classes/api/MemberLinkRefs.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "loading/InstanceLoading.h"
#include "units/KQKinds.h"

MgErr UDClassLibToPrivDataCtlLinkRef::NewlyAdded(CreateOrLoad) { return CreateMemberAPIs(GetClassLibrary(), this, false); }

int32_t UDClassLibToPrivDataCtlLinkRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    // Objects of other types never match, even if their identity does.
    return object->InheritsFrom(kControlKQLinkObjType) ? LinkKind::LinkObjMatch(object, load) : int32_t(kNoMatch);
}

// -- Loading

static LinkIdentity WithPathBesideLibrary(const LinkIdentity& control, const LinkIdentity& library)
{
    // The control's name is appended to the library's own path: library dir/A.jqclass and control
    // B.ctl give dir/A.jqclass/B.ctl. If the library has no path, none is passed on.
    PathRef path;
    if (library.GetPath()) {
        path = *library.GetPath();
        path.Append(control.SimpleName());
    }
    return LinkIdentity::LinkIdentityWithPathOrEmpty(control, library.GetPath() ? &path : nullptr);
}

static MgErr LoadFromImage(const std::string& image, const LinkIdentity& control, LoadState* load)
{
    AutoDSHandle<UHandle> bytes;
    OrThrow(DSCopyBlockToHandle(bytes.Slot(), image.data(), int32_t(image.size())));
    // The flag is set only around the extraction, so that later loads with the same LoadState
    // don't see it.
    load->flags.Set(LoadStateFlags::kLoadUDClassPrivData);
    MgErr err = kNoErr;
    const Gexon* const unit = ExtractAndLoadKQFromHandle(&err, control, bytes, load);
    load->flags.Clear(LoadStateFlags::kLoadUDClassPrivData);
    if (unit && unit->m_linkObj && !unit->m_linkObj->InheritsFrom(kControlKQLinkObjType)) {
        (void)unit->m_linkObj->Purge(0, 1);  // the damaged unit would be in the way of the repaired one
        return kCorruptErr;
    }
    if (unit || err)
        return err;
    DBG_REPORT(kDWarn, "No private data should've caused an error.");
    return kCorruptErr;
}

MgErr UDClassLibToPrivDataCtlLinkRef::LoadRefeeInternal(LoadState* load)
{
    // A unit of any kind with this identity will do. The result of Resolve is dropped, so this
    // path reports success in any case.
    if (LinkObj* const known = LinkObjFindByName(Identity(), kAnyKQLinkObjType)) {
        (void)known->Resolve(load);
        return kNoErr;
    }
    const std::string& image = GetClassLibrary()->FlattenedPrivateDataCTL();
    if (image.empty()) {
        DBG_REPORT(kDWarn, "Private data CTL is missing from the .jqclass file.");
        return kCorruptErr;
    }
    return CodeOf([&] { return LoadFromImage(image, WithPathBesideLibrary(Identity(), GetClassLibrary()->Identity()), load); });
}

// -- Binding: once the control is there, the class can be created

static bool HasClass(const UDClassLibrary& library) { return library.GetClass() && !library.GetClass()->IsPlaceholder(); }

static void SetOwner(OrNull<Gexon*> control, OrNull<UDClassLibrary*> library)
{
    if (control && control->IsControlKQ())
        static_cast<ControlKQ*>(control)->SetOwningClass(library);
}

static void BindControl(UDClassLibrary* library, OrNull<Gexon*> control)
{
    library->SetPrivDataCtlUnit(control);
    SetOwner(control, library);
    if (!library->Creation().IsClassCreationBlocked())
        library->Creation().SetCreationPending(true);
}

MgErr UDClassLibToPrivDataCtlLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    UDClassLibrary* const library = GetClassLibrary();
    const bool changes = newRefee != GetRefee();
    // The old control must lose its owner first, since SetPrivDataCtlUnit later replaces the only
    // pointer to it used here.
    if (changes)
        SetOwner(library->GetPrivDataCtlUnit(), nullptr);
    const MgErr err = LinkKind::PatchCore(newRefee);
    if (!newRefee) {
        // A null patch is expected only while the library is being removed. At other times it is
        // reported, but still carried out.
        if (!library->HasFlags(kObjBeingRemoved))
            DBG_REPORT(kDWarn, "shouldn't null patch this LinkRef " << Identity() << " unless refer is being removed from memory.");
        library->SetPrivDataCtlUnit(nullptr);
        return err;
    }
    if (Gexon* const control = err ? nullptr : GetKQFromLinkObj(newRefee)) {
        control->m_persistFlags2 |= kKQClassPrivateData;
        // Binding the same control again matters only while the class is missing or a placeholder:
        // creation is then requested once more.
        if (changes || !HasClass(*library))
            BindControl(library, control);
    }
    return err;
}
