/*
 * Binds a stored unit to its owner and keeps both sides in step: the owner counts its bound
 * instances, and the instance points to its owner. UnFlatten creates the reference from a file,
 * PatchCore binds or unbinds it, and UpdateNameCore carries a new name or path of the owner over
 * to the instance.
 */
#include "units/instances/InstanceKQToOwnerKQRef.h"
#include "components/IEditor.h"
#include "config/KQDocMods.h"
#include "core/DebugStream.h"
#include "linker/saved/SaveInfo.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/instances/InstanceNames.h"
#include "units/RenameUnit.h"

InstanceKQToOwnerKQRef::InstanceKQToOwnerKQRef(const LinkIdentity& owner, KQLinkObj* instance) : LinkRefKindTo(owner, instance), m_refer(instance) {}

MgErr InstanceKQToOwnerKQRef::UnFlatten(JQDataReader* reader, UnitLinkObj* refer, OrNull<LoadState*> load)
{
    BasicLinkSaveInfo record(kType);
    if (const MgErr err = record.UnFlatten(reader, refer->Identity()))
        return err;
    const LinkIdentity owner = ComputeOwnerIdentity(refer->Identity());
    const LinkRef* const found = FindLinkRefInList(refer->GetRefs(), owner, kType, false);
    if (!found)
        return CompleteCreation(new InstanceKQToOwnerKQRef(owner, static_cast<KQLinkObj*>(refer)), load, true);
    ReportRedundantLinkRef(refer, found);
    return kNoErr;
}

LinkObj* InstanceKQToOwnerKQRef::GetRefee() const { return m_refee; }

static void LoseInstance(Gexon* owner)
{
    // A count that would fall below zero is reported and set back to 0.
    if (--owner->m_instances.numPatchedInstanceKQs >= 0)
        return;
    DBG_REPORT(kDWarn, "numPatchedInstanceKQs negative on " << owner);
    owner->m_instances.numPatchedInstanceKQs = 0;
}

MgErr InstanceKQToOwnerKQRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    // The base class goes first, so that an error returns before the count and the two pointers
    // change.
    if (const MgErr err = LinkRef::PatchCore(newRefee))
        return err;
    auto* const owner = static_cast<KQLinkObj*>(newRefee);
    // Unbinding needs the old owner to lower its count, so m_refee is overwritten only after this
    // step. OwnedInstanceKQsIterator looks for instances only while the count is above zero.
    if (owner)
        owner->GetKQ()->m_instances.numPatchedInstanceKQs++;
    else if (m_refee)
        LoseInstance(m_refee->GetKQ());
    m_refee = owner;
    m_refer->GetKQ()->m_ownerLink = owner;
    return kNoErr;
}

void InstanceKQToOwnerKQRef::UpdateNameCore(const LinkIdentity& newOwner, LinkObj::ReferAction action)
{
    const LinkIdentity& own = m_refer->Identity();
    const LinkIdentity renamed = ComputeInstanceIdentity(newOwner, own.SimpleName());
    // Decided before any renaming, because the instance's present identity is one side of the
    // comparison.
    const bool changes = own.CompareFull(renamed) || !own.GetName().EqualsExact(renamed.GetName());
    const bool isEdit = action != LinkObj::kRefsFollow;
    Gexon* const instance = m_refer->GetKQ();
    IEditor& editor = Component<IEditor>::Get();
    LinkRef::UpdateNameCore(newOwner, action);
    if (changes) {
        ChangeKQName(instance, renamed, isEdit, 0);
        if (isEdit)
            editor.KQDocMod(instance, dmKQLibMembershipMask, 1);
        editor.SetTitles(instance);
    } else if (isEdit) {
        editor.KQDocMod(instance, dmKQFileSystemChgMask, 1);
    }
}
