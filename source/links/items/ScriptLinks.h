// Functions written as math scripts. The code of each is a unit, its implementation; the script function lies between that
// and the units that call it, and is as good as the implementation.
#pragma once
#include "links/items/ItemLinkRef.h"

class QuantiqLinkObj final : public LinkKind<LooseLinkObj, MakeQuadChar("MUDF")> {
public:
    explicit QuantiqLinkObj(const LinkIdentity& identity) : LinkKind(identity) {}
    LinkObj* GetImplKQLinkObj();  // null: it isn't there
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;
};

// With its implementation, without which there is no script function: null, and *err says why.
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
