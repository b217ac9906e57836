/*
 * Keeps the types of link objects in step with the type definitions they use. A reference holds
 * its own copy of a definition's type in m_type. When the definition changes or is bound,
 * PropagateRefeeType passes on the new type and tells the owner's helper that it needs an update,
 * but leaves the owner's type alone. UpdateFromTypedefLinkRefsCore is the separate step that
 * writes the copies into that type and then makes the references anew from the result. Definitions
 * are found by name, so renaming has to reach m_type as well.
 */
#include "units/graph/TypedefLinks.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "linker/LinkerImports.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "types/core/TypeTransforms.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/core/variants/JQDataReader.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQReservation.h"

// -- References

int32_t NonKQNonHeapToTypedefLinkRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    return object->InheritsFrom(kControlKQLinkObjType) ? LinkRef::LinkObjMatch(object, load) : kNoMatch;
}

MgErr NonKQNonHeapToTypedefLinkRef::LoadRefeeInternal(LoadState* load) { return LoadKQRefee(kControlKQLinkObjType, load); }

bool NonKQNonHeapToTypedefLinkRef::IsAccessRestricted(OrNull<LinkObj*> accessor) const
{
    const int32_t state = m_refee ? Component<IJQLibrary>::Get().CheckForAccessControllingLibraryRestrictions(accessor, m_refee) : 0;
    // States 0, 5 and 7 count as unrestricted, and so does an unbound reference, which gets 0.
    // HasBrokenTypedefRefs therefore tests for a missing refee itself.
    return state != 0 && state != 5 && state != 7;
}

Gexon* NonKQNonHeapToTypedefLinkRef::GetRefeeControlKQ() const
{
    Gexon* const unit = m_refee ? GetKQFromLinkObj(m_refee) : nullptr;
    if (!unit || unit->IsControlKQ())
        return unit;
    DBG_REPORT(kDWarn, "How did NonKQNonHeapToTypedefLinkRef get linked to non-control KQ?");
    return nullptr;
}

// Returns whether the type has changed. If the control is no longer a type definition, the type remains as it was,
// but loses its name.
bool NonKQNonHeapToTypedefLinkRef::RefeeTypeChanged(TDR* newType) const
{
    Gexon* const unit = GetRefeeControlKQ();
    // Without a usable control, the last known type is kept.
    if (!unit || m_refee->IsBad())
        return false;
    if (unit->m_persistFlags1 & kKQAnyTypedef) {
        *newType = unit->GetCPTM();
        // *newType is filled in even if the result is false, so use it only after true.
        return m_type.CmpTD(*newType, kCmpInnerLabels) != 0;
    }
    // Once the name has been removed, further news about the same plain control ends here and
    // causes no more updates.
    if (!m_type.IsTypedef())
        return false;
    TDW plain = m_type.CloneOrCheckOut();
    plain.ClearTypedef();
    *newType = plain.CheckIn();
    return true;
}

MgErr NonKQNonHeapToTypedefLinkRef::PropagateRefeeType()
{
    TDR newType;
    if (!RefeeTypeChanged(&newType))
        return kNoErr;
    const MgErr err = InternalRefeeChanged(newType);
    // The owner is told even if InternalRefeeChanged failed; the error is returned afterwards.
    if (AbstractNonKQNonHeapTypedefReferHelper* const helper = m_refer->GetNonKQNonHeapTypedefReferHelper())
        helper->SetNeedsUpdate();
    else
        DBG_REPORT(kDWarn, m_refer->Identity() << " has NonKQNonHeapToTypedefLinkRef but doesn't implement GetNonKQNonHeapTypedefReferHelper");
    return err;
}

MgErr NonKQNonHeapToTypedefLinkRef::RefeeChanged() { return PropagateRefeeType(); }

MgErr NonKQNonHeapToTypedefLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    // Renaming comes first, so that an error leaves the reference bound as it was.
    if (newRefee && newRefee->Identity().CompareFull(Identity()) != 0)
        if (const MgErr err = TypedefNameOrPathChanging(newRefee->Identity()))
            return err;
    const MgErr err = LinkRefBetween::PatchCore(newRefee);
    // An unbound reference returns kNoErr here and keeps its type, so the owner's type stays
    // usable without the definition.
    return err || !m_refee ? err : PropagateRefeeType();
}

// Needs Identity() to still hold the old name, which is what it looks for in the type. m_type is
// replaced only if the renaming succeeds; a null type has nothing to rename.
MgErr NonKQNonHeapToTypedefLinkRef::TypedefNameOrPathChanging(const LinkIdentity& newIdentity)
{
    TDW renamed = m_type.CloneOrCheckOut();
    const MgErr err = renamed ? RenameTypedefInType(renamed, Identity().GetName(), newIdentity.GetName()) : kNoErr;
    if (!err && renamed)
        m_type = renamed.CheckIn();
    return err;
}

void NonKQNonHeapToTypedefLinkRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    // This function can't return an error, so a failure is only reported and the identity changes
    // regardless.
    if (const MgErr err = TypedefNameOrPathChanging(newIdentity))
        DBG_REPORT(kDWarn, "Error " << err << " from TypedefNameOrPathChanging in UpdateNameCore for " << DbgFmtQuadChar(GetType()) << " " << Identity());
    LinkRef::UpdateNameCore(newIdentity, action);
}

namespace {
// Holds references to the name and type that ApplyTo works with, so it mustn't outlive that call.
struct TypedefUpdate {
    const QualifiedName& name;
    const TDW& type;
};
}  // namespace

static TDTraverseValue UpdateFromTypedefProc(TDW& td, void* data, bool& replaced)
{
    const auto& update = *static_cast<const TypedefUpdate*>(data);
    if (!td.IsTypedef() || !td.GetTypedef().GetQualifiedName().EqualsExact(update.name))
        return kTDTraverseOn;
    // A definition that occurs twice in the owner's type is replaced in both places, as the
    // traversal goes on after a match.
    td = update.type.CloneOrCheckOut();
    replaced = true;
    return kTDTraverseOn;
}

void NonKQNonHeapToTypedefLinkRef::ApplyTo(TDW* ownerType) const
{
    const TDW type = m_type.CloneOrCheckOut();
    TypedefUpdate update{Identity().GetName(), type};
    // Doesn't descend into definitions, since their content comes with their own type. In a
    // cluster of A and B, where B contains another A, the reference to A replaces only the outer
    // A.
    if (type)
        ownerType->Traverse(UpdateFromTypedefProc, &update, [](TDW& td) { return !td.IsTypedef(); });
}

MgErr NonKQNonHeapToTypedefSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    if (const MgErr err = BasicLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    // The type follows the basic fields in the data, so it has to be read after them.
    typedefType = reader->ReadTD();
    return reader->GetError();
}

// -- Owners

bool AbstractNonKQNonHeapTypedefReferHelper::HasBrokenTypedefRefs(OrNull<LinkObj*> accessor) const
{
    // One reference that is unbound, or whose definition the accessor may not use, is enough. The
    // cast requires Refs() to yield only references to type definitions.
    for (LinkRefIterator refs = Refs(); refs.More(); refs.Next())
        if (!refs.Current()->GetRefee() || static_cast<NonKQNonHeapToTypedefLinkRef*>(refs.Current())->IsAccessRestricted(accessor))
            return true;
    return false;
}

void AbstractNonKQNonHeapTypedefReferHelper::ReserveUnreserveTypedefs(KQReservation& reservation) const
{
    for (LinkRefIterator refs = Refs(); refs.More(); refs.Next())
        if (Gexon* const unit = refs.Current()->GetRefee() ? GetKQFromLinkObj(refs.Current()->GetRefee()) : nullptr)
            reservation.VisitUnit(unit);
}

void AbstractNonKQNonHeapTypedefReferHelper::UpdateFromTypedefLinkRefsCore()
{
    TDW type = GetTDR().CloneOrCheckOut();
    for (LinkRefIterator refs = Refs(); refs.More(); refs.Next())
        static_cast<NonKQNonHeapToTypedefLinkRef*>(refs.Current())->ApplyTo(&type);
    // The new type has to be stored first, because RecreateTypedefLinkRefs reads it back through
    // GetTDR.
    UpdateTDR(type.CheckIn());
    RecreateTypedefLinkRefs();
}

void AbstractNonKQNonHeapTypedefReferHelper::RecreateTypedefLinkRefs()
{
    AutoCloseOperation scope;  // keeps definitions that are still needed in memory
    // The old references go before new ones are made, since this call would remove the new ones
    // too.
    RemoveTypedefLinkRefs();
    GetTDR().Traverse(
        [](const TDR& td, void* data) -> TDTraverseValue {
            auto* const owner = static_cast<AbstractNonKQNonHeapTypedefReferHelper*>(data);
            const TDRTypedef definition = td.GetTypedef();
            // Unlike ApplyTo, this traversal also enters definitions, so one nested in another
            // gets a reference as well. The name is looked up in the owner's context.
            if (td.IsTypedef())
                owner->CreateTypedefLinkRef(LinkIdentity::LinkIdentityOrEmptyPath(definition.GetQualifiedName(), owner->GetLinkObj()->Identity().GetContext(), definition.GetPath()), td);
            return kTDTraverseOn;
        },
        this, TDRShouldRecurse_Always);
}

void AbstractNonKQNonHeapTypedefReferHelper::RemoveTypedefLinkRefs()
{
    // Removing one reference may make others disappear, so a watcher can be empty by its turn. The
    // first error throws and leaves the remaining references in place.
    for (const LinkRefWatcher& ref : WatchRefs(GetLinkObj()->GetRefs(), NonKQNonHeapToTypedefLinkRef::kType))
        if (const MgErr err = ref.Get() ? ref.Get()->RemoveRecurse() : kNoErr)
            throw JQExcept(err, "Removing LinkRef in RemoveTypedefLinkRefs", __FILE__, __LINE__);
}
