// What nearly every kind of link objects and references would repeat: its code, what it refers to, and both ends.
#pragma once
#include "linker/graph/LinkRef.h"

// A kind has its own code, and those of its bases.
template <class Base, QuadChar kind> class LinkKind : public Base {
public:
    static constexpr QuadChar kType = kind;

    bool InheritsFrom(KindCode type) const override { return type == kind || Base::InheritsFrom(type); }
    QuadChar GetType() const override { return kind; }

protected:
    using Base::Base;
};

// References that are bound to objects of one kind only.
template <class Base, QuadChar kind, QuadChar refeeKind> class LinkRefKindTo : public LinkKind<Base, kind> {
public:
    QuadChar GetRefeeType() const override { return refeeKind; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override
    {
        return object->InheritsFrom(refeeKind) ? Base::LinkObjMatch(object, load) : int32_t(LinkRef::kNoMatch);
    }

protected:
    using LinkKind<Base, kind>::LinkKind;
};

// The same, for bases that don't know the two ends. Further arguments go to the base.
template <class Base, QuadChar kind, QuadChar refeeKind, class Refee = LinkObj, class Refer = LinkObj>
class LinkRefBetween : public LinkRefKindTo<Base, kind, refeeKind> {
public:
    Refer* GetRefer() const { return m_refer; }
    Refee* GetRefee() const override { return m_refee; }

protected:
    template <class... More>
    LinkRefBetween(const LinkIdentity& refee, Refer* refer, const More&... more) : LinkRefKindTo<Base, kind, refeeKind>(refee, refer, more...), m_refer(refer)
    {
    }
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override
    {
        const MgErr err = Base::PatchCore(newRefee);
        if (!err)
            m_refee = static_cast<Refee*>(newRefee);
        return err;
    }

    Refer* const m_refer;
    Refee* m_refee = nullptr;
};
