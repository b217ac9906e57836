// The reference from a unit inside another's file to that other, its owner. While it is bound, each knows of the other; a
// renamed owner renames its instances.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "linker/saved/LinkRefKinds.h"

using UnitLinkObj = LinkObj;  // a KQLinkObj

class KQLinkObj;

class InstanceKQToOwnerKQRef final : public LinkRefKindTo<LinkRef, kOwnerRef, kAnyKQLinkObjType> {
public:
    InstanceKQToOwnerKQRef(const LinkIdentity& owner, KQLinkObj* instance);
    // The owner follows from the instance's own name; what the record says is passed over.
    static MgErr UnFlatten(JQDataReader* reader, UnitLinkObj* refer, OrNull<LoadState*> load);

    LinkObj* GetRefee() const override;
    bool PatchStatusBad() const override { return false; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    bool ConsentsToPurgeRefee() const override { return true; }
    MgErr RefeeChanged() override { return kNoErr; }
    void UpdateNameCore(const LinkIdentity& newOwner, LinkObj::ReferAction action) override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // an instance comes after its owner

private:
    KQLinkObj* const m_refer;
    KQLinkObj* m_refee = nullptr;
};
