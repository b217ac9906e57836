// The reference from a unit that is stored in another unit's file to that other unit, its owner. While it is bound,
// each knows the other. Renaming the owner renames its instances.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "linker/saved/LinkRefKinds.h"

using UnitLinkObj = LinkObj;  // a KQLinkObj

class KQLinkObj;

class InstanceKQToOwnerKQRef final : public LinkRefKindTo<LinkRef, kOwnerRef, kAnyKQLinkObjType> {
public:
    InstanceKQToOwnerKQRef(const LinkIdentity& owner, KQLinkObj* instance);
    // Makes the reference from a file's record. The record's own content is skipped: the instance's name says who the
    // owner is.
    static MgErr UnFlatten(JQDataReader* reader, UnitLinkObj* refer, OrNull<LoadState*> load);

    LinkObj* GetRefee() const override;
    bool PatchStatusBad() const override { return false; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    bool ConsentsToPurgeRefee() const override { return true; }
    MgErr RefeeChanged() override { return kNoErr; }
    void UpdateNameCore(const LinkIdentity& newOwner, LinkObj::ReferAction action) override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // an instance is loaded after its owner

private:
    KQLinkObj* const m_refer;
    KQLinkObj* m_refee = nullptr;
};
