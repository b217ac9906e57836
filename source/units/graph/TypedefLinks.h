// Type definitions that are used by link objects which are no units, such as those of shared variables. Each keeps a type
// of its own, in which others are embedded by name, and one reference for every definition in it.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "linker/saved/SaveInfo.h"

class KQReservation;
class TDW;

class NonKQNonHeapToTypedefLinkRef : public LinkRefBetween<LinkRef, MakeQuadChar(".2TD"), kAnyKQLinkObjType> {
public:
    NonKQNonHeapToTypedefLinkRef(const LinkIdentity& typedefKQ, LinkObj* owner, const TDR& typeOrNone) : LinkRefBetween(typedefKQ, owner), m_type(typeOrNone) {}

    const TDR& GetTypedefType() const { return m_type; }  // as the owner has it
    bool IsAccessRestricted(OrNull<LinkObj*> accessor) const;  // by the definition's library
    void ApplyTo(TDW* ownerType) const;                   // replaces what is embedded there by this type

    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override { return m_refer->TestIfSelfChangedGoodBadState(); }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
    virtual MgErr InternalRefeeChanged(const TDR& typeOrNone) { return m_type = typeOrNone, kNoErr; }
    virtual MgErr TypedefNameOrPathChanging(const LinkIdentity& newIdentity);

private:
    Gexon* GetRefeeControlKQ() const;
    bool RefeeTypeChanged(TDR* newType) const;
    MgErr PropagateRefeeType();

    TDR m_type;
};

class NonKQNonHeapToTypedefSaveInfo : public BasicLinkSaveInfo {
public:
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    TDR typedefType;
};

// The owner's side. Walks over its references, and changes of its type, throw JQExcept or std::bad_alloc.
class AbstractNonKQNonHeapTypedefReferHelper {
public:
    virtual bool NeedsUpdateFromTypedefLinkRefs() const { return m_needsUpdate; }
    void SetNeedsUpdate(bool needsUpdate = true) { m_needsUpdate = needsUpdate; }  // the owner clears it after its update
    bool HasBrokenTypedefRefs(OrNull<LinkObj*> accessor) const;                    // one leads nowhere, or where the accessor may not

    // With all whom the owner's users reserve. Called while that request is in progress.
    virtual void ReserveUnreserveTypedefs(KQReservation& reservation) const;

    virtual LinkObj* GetLinkObj() const = 0;
    virtual TDR GetTDR() const = 0;
    virtual void UpdateTDR(const TDR& type) = 0;
    virtual void CreateTypedefLinkRef(const LinkIdentity& typedefKQ, const TDR& type) = 0;
    // Gives the owner the definitions as they are now, and references to those that they embed in turn.
    virtual void UpdateFromTypedefLinkRefsCore();
    virtual void UpdateFromTypedefLinkRefsTail() {}

    void RecreateTypedefLinkRefs();
    void RemoveTypedefLinkRefs();

protected:
    ~AbstractNonKQNonHeapTypedefReferHelper() = default;

private:
    LinkRefIterator Refs() const { return {GetLinkObj()->GetRefs(), NonKQNonHeapToTypedefLinkRef::kType}; }

    bool m_needsUpdate = false;
};
