// Functions that are written as math scripts. The code of such a function is a unit, its implementation. Callers refer
// to the script function, which refers to the implementation and is bad if that is bad.
#pragma once
#include "links/items/ItemLinkRef.h"

class QuantiqLinkObj final : public LinkKind<LooseLinkObj, MakeQuadChar("MUDF")> {
public:
    explicit QuantiqLinkObj(const LinkIdentity& identity) : LinkKind(identity) {}
    LinkObj* GetImplKQLinkObj();  // null if it isn't loaded
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;
};

// Makes the script function and loads its implementation. Returns null if that can't be loaded, with the reason in
// *err.
QuantiqLinkObj* CreateQuantiqLinkObj(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load, const LinkIdentity& implementation);

class QNToQNImplKQLinkRef final : public LinkRefBetween<LinkRef, MakeQuadChar("QNIM"), kAnyKQLinkObjType> {
public:
    QNToQNImplKQLinkRef(const LinkIdentity& implementation, QuantiqLinkObj* script) : LinkRefBetween(implementation, script) {}
    MgErr RefeeChanged() override { return kNoErr; }

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

class KQToQNLinkRef final : public LinkRefBetween<KQToXLinkRef, MakeQuadChar("KQQN"), QuantiqLinkObj::kType> {
public:
    KQToQNLinkRef(const LinkIdentity& script, LinkObj* refer, const LinkIdentity& implementation)
        : LinkRefBetween(script, refer), m_implementation(implementation)
    {
    }
    const LinkIdentity& Implementation() const { return m_implementation; }

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    const LinkIdentity m_implementation;
};

std::span<const LinkRefKind> ScriptLinkRefKinds();
