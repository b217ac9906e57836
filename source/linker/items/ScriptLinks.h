// Functions written as math scripts. The code of each is a unit, its implementation; the script function lies between that
// and the units that call it, and is as good as the implementation.
#pragma once
#include "linker/items/ItemLinkRef.h"

// Stands between two references: a caller's KQToQNLinkRef points at this object, and a
// QNToQNImplKQLinkRef points from it to the unit that has the code. InheritsFrom also answers for
// the base's kinds, so the object passes where one of those is asked for.
class QuantiqLinkObj final : public RealLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("MUDF");

    explicit QuantiqLinkObj(const LinkIdentity& identity) : RealLinkObj(identity, 1) {}
    LinkObj* GetImplKQLinkObj();  // null: it isn't there

    bool InheritsFrom(QuadChar type) const override { return type == kType || RealLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    int32_t CheckContainingLibrary(int32_t type, JQLibrary** library, const LinkIdentity** identity) override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;
};

// With its implementation, without which there is no script function: null, and *err says why.
QuantiqLinkObj* CreateQuantiqLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load, const LinkIdentity& implementation);

// The link from a script function to its implementation. The script function is the refer here,
// although it is the refee of the units that call it.
class QNToQNImplKQLinkRef final : public LinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("QNIM");

    QNToQNImplKQLinkRef(const LinkIdentity& implementation, QuantiqLinkObj* script) : LinkRef(implementation, script), m_refer(script) {}

    bool InheritsFrom(QuadChar type) const override { return type == kType || LinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    QuadChar GetRefeeType() const override { return kAnyKQLinkObjType; }
    LinkObj* GetRefer() const override { return m_refer; }
    LinkObj* GetRefee() const override { return m_refee; }
    int32_t LinkObjMatch(LinkObj* object, LoadState* load) const override;
    // TellRefersIChanged gets here when the implementation changes. This call does no work and
    // passes nothing on to the callers of the script function.
    MgErr RefeeChanged() override { return kNoErr; }

protected:
    MgErr PatchCore(LinkObj* newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    QuantiqLinkObj* const m_refer;
    // Null while the reference is unbound. MergeWaitingRefs takes a null refee as the sign that a
    // reference is still waiting for its object.
    LinkObj* m_refee = nullptr;
};

// Carries two identities: the script function's, which is the refee, and the implementation's.
// CreateQuantiqLinkObj takes both, so the name of the script function alone would not be enough to
// create it.
class KQToQNLinkRef final : public KQToXLinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("KQQN");

    KQToQNLinkRef(const LinkIdentity& script, LinkObj* refer, const LinkIdentity& implementation)
        : KQToXLinkRef(script, refer), m_refer(refer), m_implementation(implementation)
    {
    }
    const LinkIdentity& Implementation() const { return m_implementation; }

    bool InheritsFrom(QuadChar type) const override { return type == kType || KQToXLinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    QuadChar GetRefeeType() const override { return QuantiqLinkObj::kType; }
    LinkObj* GetRefer() const override { return m_refer; }
    LinkObj* GetRefee() const override { return m_refee; }
    int32_t LinkObjMatch(LinkObj* object, LoadState* load) const override;

protected:
    MgErr PatchCore(LinkObj* newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    LinkObj* const m_refer;
    LinkObj* m_refee = nullptr;
    // A copy, so it doesn't depend on the lifetime of the constructor's argument. It is const: a
    // later rename of the implementation isn't entered here.
    const LinkIdentity m_implementation;
};

// RegisterLinkRefKinds copies the entries into its own table, so the span isn't needed after that
// call.
std::span<const LinkRefKind> ScriptLinkRefKinds();
