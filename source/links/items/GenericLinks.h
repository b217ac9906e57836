// Generic units and the instances that an editor makes of them. Only the instances run: they are units like others. A
// generic unit is never loaded; a placeholder stands for the version that its users were made from.
#pragma once
#include "links/items/ItemLinkRef.h"
#include "units/graph/KQToKQLinkRef.h"

class GUIDLinkObj final : public LinkKind<LooseLinkObj, MakeQuadChar("GULO")> {
public:
    GUIDLinkObj(const LinkIdentity& identity, const JQGuidType& guid) : LinkKind(identity), m_guid(guid) {}
    const JQGuidType& GetGuid() const { return m_guid; }  // of the version
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;

private:
    ~GUIDLinkObj() override;  // who wants another version gets a placeholder of that, later

    const JQGuidType m_guid;
};

// The placeholder of that name, of whatever version. Null: kMemErr.
GUIDLinkObj* FindOrCreateGuidLinkObj(MgErr* err, const LinkIdentity& identity, const JQGuidType& guid, OrNull<LoadState*> load);

class KQToGUIDLinkObjLinkRef final : public LinkRefBetween<KQToXLinkRef, MakeQuadChar("KQGV"), GUIDLinkObj::kType> {
public:
    KQToGUIDLinkObjLinkRef(const LinkIdentity& refee, LinkObj* refer, const JQGuidType& guid) : LinkRefBetween(refee, refer), m_guid(guid) {}
    const JQGuidType& GetGuid() const { return m_guid; }
    MgErr RefeeChanged() override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    const JQGuidType m_guid;
};

// Loads the instance without asking or searching.
class KQToInstantiationKQLinkRef final : public KQToKQLinkRef {
public:
    static constexpr QuadChar kType = kInstanceRef;

    KQToInstantiationKQLinkRef(const LinkIdentity& refee, KQLinkObj* refer, const TDR& typeOrNone, const KQLinkRefInfo& info, bool inlined,
                               const JQGuidType& signatureOrNone)
        : KQToKQLinkRef(refee, refer, kType, typeOrNone, info, inlined, signatureOrNone)
    {
    }

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

std::span<const LinkRefKind> GenericLinkRefKinds();
