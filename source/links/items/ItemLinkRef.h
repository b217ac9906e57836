// References from units to items in libraries and other containers, and the records of these references in files.
#pragma once
#include "hyx/Guid.h"
#include "linker/graph/LinkKinds.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/RealLinkObj.h"
#include "linker/saved/LinkRefKinds.h"
#include "units/graph/KQToKQBaseLinkRef.h"

// A reference to an item for which the unit's code has a name of its own, the linkage name.
class KQToXLinkRefShim : public KQToXLinkRef {
public:
    const std::string& GetLinkageName() const { return m_linkageName; }
    MgErr RefeeChanged() override;  // marks the unit as outdated

protected:
    KQToXLinkRefShim(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageNameOrNone) : KQToXLinkRef(refee, refer), m_linkageName(linkageNameOrNone) {}

private:
    const std::string m_linkageName;
};

class ContainerItemLinkObj : public LinkKind<RealLinkObj, MakeQuadChar("CILO")> {
protected:
    explicit ContainerItemLinkObj(const LinkIdentity& identity) : LinkKind(identity, 1) {}
};

// A reference to an item that makes the unit bad if the item is bad. Derived classes load the items.
class KQToContainerItemLinkRef : public LinkRefBetween<KQToXLinkRef, MakeQuadChar("KQCI"), ContainerItemLinkObj::kType> {
public:
    const std::string& GetLinkageName() const { return m_linkageName; }
    const fq::hyx::Guid& GetGuid() const { return m_guid; }
    Gexon* GetReferKQ() const { return GetKQFromLinkObj(m_refer); }

protected:
    KQToContainerItemLinkRef(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageNameOrNone, const fq::hyx::Guid& guid)
        : LinkRefBetween(refee, refer), m_linkageName(linkageNameOrNone), m_guid(guid)
    {
    }

    void SetGuid(const fq::hyx::Guid& guid) { m_guid = guid; }

private:
    const std::string m_linkageName;
    fq::hyx::Guid m_guid;
};

// Reads a GUID of 38 characters, including its braces. Returns 121 for anything else.
[[nodiscard]] MgErr ReadBracedGuid(JQDataReader* reader, fq::hyx::Guid* guid);

class BaseToCItemSaveInfo : public BasicLinkSaveInfo {
public:
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    std::string text, secondText;
    fq::hyx::Guid guid;
};

// Kinds whose records only editors need. The records are read and ignored.
std::span<const LinkRefKind> DroppedLinkRefKinds();

template <class Info, QuadChar kind> MgErr ReadAndDrop(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    return Info(kind).UnFlatten(reader, refer->Identity());
}

// Returns the refer's reference to this refee under that linkage name, or null if there is none.
template <class Ref> Ref* FindItemLinkRef(LinkObj* refer, const LinkIdentity& refee, const std::string& linkageNameOrNone)
{
    return static_cast<Ref*>(FindRefTo(refer->GetRefs(), refee, [&](const LinkRef* ref) {
        return ref->InheritsFrom(Ref::kType) && static_cast<const Ref*>(ref)->GetLinkageName() == linkageNameOrNone;
    }));
}

bool IsLenientUnit(const LinkObj* refer);  // compiled without checks of files and items
