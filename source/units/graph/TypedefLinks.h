// References to type definitions from link objects that aren't units, such as those of shared variables. Each such
// owner has a type of its own, in which type definitions are embedded by name, and one reference for each of them.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "linker/saved/SaveInfo.h"

class KQReservation;
class TDW;

class NonKQNonHeapToTypedefLinkRef : public LinkRefBetween<LinkRef, MakeQuadChar(".2TD"), kAnyKQLinkObjType> {
public:
    NonKQNonHeapToTypedefLinkRef(const LinkIdentity& typedefKQ, LinkObj* owner, const TDR& typeOrNone) : LinkRefBetween(typedefKQ, owner), m_type(typeOrNone) {}

    const TDR& GetTypedefType() const { return m_type; }  // the definition's type as the owner knows it
    bool IsAccessRestricted(OrNull<LinkObj*> accessor) const;  // whether the definition's library denies access
    void ApplyTo(TDW* ownerType) const;                   // updates the definition where ownerType embeds it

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

// The base class of owners. Walking over the references and changing the type throws JQExcept or std::bad_alloc.
class AbstractNonKQNonHeapTypedefReferHelper {
public:
    virtual bool NeedsUpdateFromTypedefLinkRefs() const { return m_needsUpdate; }
    void SetNeedsUpdate(bool needsUpdate = true) { m_needsUpdate = needsUpdate; }  // the owner clears it after its update
    // Returns whether a reference is unbound, or leads to a definition that the accessor may not use.
    bool HasBrokenTypedefRefs(OrNull<LinkObj*> accessor) const;

    // Reserves or releases the definitions together with the units that use the owner. Call while that request is in
    // progress.
    virtual void ReserveUnreserveTypedefs(KQReservation& reservation) const;

    virtual LinkObj* GetLinkObj() const = 0;
    virtual TDR GetTDR() const = 0;
    virtual void UpdateTDR(const TDR& type) = 0;
    virtual void CreateTypedefLinkRef(const LinkIdentity& typedefKQ, const TDR& type) = 0;
    // Updates the owner's type to the present definitions, and makes references to all that these embed.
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
