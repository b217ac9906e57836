// Generic units, and the instances that an editor makes from them. Only the instances run, like any other unit. A
// generic unit is never loaded; a placeholder stands for the version that the instances were made from.
#pragma once
#include "links/items/ItemLinkRef.h"
#include "units/graph/KQToKQLinkRef.h"

class GUIDLinkObj final : public LinkKind<LooseLinkObj, MakeQuadChar("GULO")> {
public:
    GUIDLinkObj(const LinkIdentity& identity, const JQGuidType& guid) : LinkKind(identity), m_guid(guid) {}
    const JQGuidType& GetGuid() const { return m_guid; }  // identifies the version
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;

private:
    // If a reference wants another version, a placeholder of that version is made later.
    ~GUIDLinkObj() override;

    const JQGuidType m_guid;
};

// Returns the placeholder of that name, whatever its version, or makes one. Returns null if there is no memory
// (kMemErr).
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

// The reference to an instance. It is loaded without a search and without asking the person at the development host.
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
