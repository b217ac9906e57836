// References to units that the calling unit's code knows by a linkage name.
#pragma once
#include "links/items/ItemLinkRef.h"
#include "units/graph/KQToKQLinkRef.h"

// The linkage name is fixed at construction, because the loader uses it together with the callee's
// identity to find an existing reference. The GUID takes no part in that and can be set later.
class KQToKQNamedLinkRef final : public KQToKQLinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("VTVN");

    // The base class gets the null GUID; the one from the record reaches m_guid through SetGuid.
    KQToKQNamedLinkRef(const LinkIdentity& refee, KQLinkObj* refer, const TDR& typeOrNone, const KQLinkRefInfo& info, const std::string& linkageNameOrNone)
        : KQToKQLinkRef(refee, refer, kType, typeOrNone, info, false, gNullJQGuid), m_linkageName(linkageNameOrNone)
    {
    }
    const std::string& GetLinkageName() const { return m_linkageName; }
    const JQGuidType& GetGuid() const { return m_guid; }
    void SetGuid(const JQGuidType& guid) { m_guid = guid; }  // from the file

    bool IsDependencyForDownload() const override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;

private:
    const std::string m_linkageName;
    JQGuidType m_guid = gNullJQGuid;
};

std::span<const LinkRefKind> NamedLinkRefKinds();
