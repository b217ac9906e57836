// Generic units and the instances that an editor makes of them. Only the instances run: they are units like others. A
// generic unit is never loaded; a placeholder stands for the version that its users were made from.
#pragma once
#include "linker/items/ItemLinkRef.h"
#include "linker/units/KQToKQLinkRef.h"

class GUIDLinkObj final : public RealLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("GULO");

    GUIDLinkObj(const LinkIdentity& identity, const JQGuidType& guid) : RealLinkObj(identity, 1), m_guid(guid) {}
    const JQGuidType& GetGuid() const { return m_guid; }  // of the version

    bool InheritsFrom(QuadChar type) const override { return type == kType || RealLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    int32_t CheckContainingLibrary(int32_t type, JQLibrary** library, const LinkIdentity** identity) override;

private:
    ~GUIDLinkObj() override;  // who wants another version gets a placeholder of that, later

    const JQGuidType m_guid;
};

// The placeholder of that name, of whatever version. Null: kMemErr.
GUIDLinkObj* FindOrCreateGuidLinkObj(MgErr* err, const LinkIdentity& identity, const JQGuidType& guid, LoadState* load);

class KQToGUIDLinkObjLinkRef final : public KQToXLinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("KQGV");

    KQToGUIDLinkObjLinkRef(const LinkIdentity& refee, LinkObj* refer, const JQGuidType& guid) : KQToXLinkRef(refee, refer), m_refer(refer), m_guid(guid) {}
    const JQGuidType& GetGuid() const { return m_guid; }

    bool InheritsFrom(QuadChar type) const override { return type == kType || KQToXLinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    QuadChar GetRefeeType() const override { return GUIDLinkObj::kType; }
    LinkObj* GetRefer() const override { return m_refer; }
    LinkObj* GetRefee() const override { return m_refee; }
    int32_t LinkObjMatch(LinkObj* object, LoadState* load) const override;
    MgErr RefeeChanged() override;

protected:
    MgErr PatchCore(LinkObj* newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    LinkObj* const m_refer;
    LinkObj* m_refee = nullptr;
    const JQGuidType m_guid;
};

// Loads the instance without asking or searching.
class KQToInstantiationKQLinkRef final : public KQToKQLinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("KQIV");

    KQToInstantiationKQLinkRef(const LinkIdentity& refee, KQLinkObj* refer, const TDR& type, const KQLinkRefInfo& info, bool inlined,
                               const JQGuidType& signature)
        : KQToKQLinkRef(refee, refer, kType, type, info, inlined, signature)
    {
    }

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

std::span<const LinkRefKind> GenericLinkRefKinds();
